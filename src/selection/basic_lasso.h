#pragma once

#include <vector>

#include "pixora/selection_tool.h"
#include "strategies/polygon.h"

namespace pixora {

// The polygon lasso: collects vertices on a canvas and fills them into a mask.
class CBasicLasso {
public:
    HRESULT Begin(const BufferData& canvas);
    HRESULT End();
    HRESULT AddPoint(int32_t x, int32_t y);
    HRESULT DrawMask(const BufferData& mask);
    HRESULT GetPathCount(uint32_t* pnCount) const;
    HRESULT GetPath(LassoPoint* plpPath) const;
    HRESULT ClearPath();

private:
    std::vector<PixelPoint> m_path;
    MVRECT m_canvas;
};

}  // namespace pixora
