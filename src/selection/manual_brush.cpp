/*
 * Paints or erases a stroke of discs in a mask. Begin keeps only the descriptor, so the host's
 * samples must outlive the strokes; AddPoint brings the base into the output, then draws the discs
 * from the last point to the new one.
 */
#include "selection/manual_brush.h"

#include <cmath>
#include <utility>

#include "pixel/places.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "selection/host_mask.h"

namespace pixora {
namespace {

// All that lies nearer to the centre than the radius.
void DrawDisc(PixelPoint centre, int32_t nRadius, uint8_t value, MaskPlane output) {
    // The rows run from centre.y - nRadius + 1 to centre.y + nRadius - 1, cut to the plane: radius
    // 3 at y 10 gives 8 to 12. Radius 0 gives no row.
    const int32_t bottom = std::min(centre.y + nRadius, output.height);
    for (int32_t y = std::max(centre.y - nRadius + 1, 0); y < bottom; ++y) {
        const MVRECT row = ChordWithin(output.Rect(), y, centre.x, centre.y, nRadius * nRadius);
        std::fill_n(output.At(row.left, y), row.Width(), value);
    }
}

// The discs between the two points, about a third of the radius apart.
void DrawWay(PixelPoint from, PixelPoint to, double distance, int32_t nRadius, uint8_t value,
             MaskPlane output) {
    // The radius must be above 0. For a distance of 20 and radius 10 the count is 5 and the step
    // 20 / 6, about 3.3. Both ends are left out, since AddPoint draws them.
    const auto count = static_cast<int32_t>(distance / (0.35 * nRadius));
    const auto along = [count](int32_t first, int32_t last, int32_t i) {
        const float step = static_cast<float>(last - first) / static_cast<float>(count + 1);
        return static_cast<int32_t>(first + 0.5 + static_cast<float>(i) * step);
    };
    for (int32_t i = 1; i <= count; ++i)
        DrawDisc({along(from.x, to.x, i), along(from.y, to.y, i)}, nRadius, value, output);
}

}  // namespace

HRESULT CManualBrush::Begin(const BufferData& mask) {
    CHECK_PTR(mask.pBuffer);
    MaskPlane plane;
    CHECK_HR(GetPlane(mask, plane));
    m_bufferData = mask;
    m_last.reset();
    return S_OK;
}

HRESULT CManualBrush::End() {
    *this = {};
    return S_OK;
}

HRESULT CManualBrush::AddPoint(int32_t x, int32_t y, int32_t nRadius, bool bNewStroke, bool bPaint,
                               const BufferData& output) {
    CHECK_PTR(m_bufferData.pBuffer);
    CHECK_PTR(output.pBuffer);
    // The limit on the radius also keeps its square within 32 bits in DrawDisc.
    if (!std::in_range<int16_t>(x) || !std::in_range<int16_t>(y) || nRadius < 0 || nRadius > INT16_MAX)
        return E_INVALIDARG;
    MaskPlane base, painted;
    CHECK_HR(GetPlane(m_bufferData, base));
    CHECK_HR(GetPlane(output, painted));
    if (!Contains(painted.Rect(), base.Rect())) return E_INVALIDARG;
    // Painting in place, with the same first sample, needs no copy.
    if (painted.first != base.first) CHECK_HR(CopyPlane(base, SubPlane(painted, base.Rect())));

    const PixelPoint point{x, y};
    const uint8_t value = bPaint ? 255 : 0;
    if (m_last && !bNewStroke && nRadius > 0) {
        const double distance = std::sqrt(static_cast<double>(SquaredDistance(*m_last, point)));
        // The last point stays, so small moves add up: with radius 20, a move of 3 draws nothing,
        // but a second one in the same direction makes 6 and draws.
        if (distance < 0.25 * nRadius) return S_OK;
        DrawWay(*m_last, point, distance, nRadius, value, painted);
    }
    DrawDisc(point, nRadius, value, painted);
    m_last = point;
    return S_OK;
}

}  // namespace pixora
