/*
 * Collects the vertices of a polygon on a canvas and fills them into a mask of the host. Begin
 * sets the canvas, without which AddPoint fails, and a successful fill of more than one vertex
 * empties the path for the next polygon.
 */
#include "selection/basic_lasso.h"

#include "runtime/check.h"
#include "selection/host_mask.h"

namespace pixora {

HRESULT CBasicLasso::Begin(const BufferData& canvas) {
    m_canvas = {0, 0, canvas.nWidth, canvas.nHeight};
    return ClearPath();
}

HRESULT CBasicLasso::End() {
    // An empty canvas makes AddPoint fail until the next Begin.
    return Begin({});
}

HRESULT CBasicLasso::AddPoint(int32_t x, int32_t y) {
    if (m_canvas.IsEmpty()) return E_FAIL;
    m_path.push_back(NearestPixel(m_canvas, x, y));
    return S_OK;
}

HRESULT CBasicLasso::DrawMask(const BufferData& mask) {
    CHECK_PTR(mask.pBuffer);
    if (m_path.empty()) return E_FAIL;
    MaskPlane plane;
    CHECK_HR(GetPlane(mask, plane));
    // The mask must cover the canvas, since the vertices were placed within the canvas and not
    // within this mask.
    if (!Contains(plane.Rect(), m_canvas)) return E_INVALIDARG;
    CHECK_HR(FillPolygon(m_path, plane));
    return m_path.size() == 1 ? S_OK : ClearPath();  // one vertex is a polygon that has just begun
}

HRESULT CBasicLasso::GetPathCount(uint32_t* pnCount) const {
    CHECK_PTR(pnCount);
    *pnCount = static_cast<uint32_t>(m_path.size());
    return S_OK;
}

HRESULT CBasicLasso::GetPath(LassoPoint* plpPath) const {
    CHECK_PTR(plpPath);
    // The array needs room for as many points as GetPathCount reports; no size is passed to check
    // it.
    for (size_t i = 0; i < m_path.size(); ++i) {
        plpPath[i].x = m_path[i].x;
        plpPath[i].y = m_path[i].y;
    }
    return S_OK;
}

HRESULT CBasicLasso::ClearPath() {
    m_path.clear();
    return S_OK;
}

}  // namespace pixora
