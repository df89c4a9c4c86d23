#pragma once

#include <optional>

#include "pixel/pixel_buffer.h"
#include "tasks/setting.h"
#include "warp/liquify_points.h"
#include "warp/warp_vector.h"

namespace pixora {

// Brush strokes that push the picture about.
struct CLiquifySetting final
    : Setting<CLiquifySetting, CBaseWarpSetting, &TrTaskInfo::liquifySetting, TASK_LIQUIFY> {
    int32_t nLiquifyParam = 0;  // kept for the host
    int32_t nBrushMaskID = -1;  // strokes that hold those of nWarpMaskID back; negative: none

    static auto Parameters(auto& r) { return std::tie(r.nLiquifyParam, r.nWarpMaskID, r.nBrushMaskID); }

    bool IsNoEffect() const override { return nWarpMaskID < 0 && nBrushMaskID < 0; }
};

// Puts the points of one entry into a field, one after another. Each stamp of the brush moves what the
// earlier ones have left.
class CLiquify {
public:
    // fScale: pixels of the host's coordinates for each cell. A failure leaves the field in any state.
    HRESULT AddPoint(const LiquifyPoint& point, const WarpVectorData& field, float fScale);

private:
    HRESULT Protect(const LiquifyPoint& point, const WarpVectorData& field, float fScale);
    HRESULT WarpSegment(const LiquifyPoint& from, const LiquifyPoint& to, const WarpVectorData& field,
                        float fScale);

    std::optional<LiquifyPoint> m_lastPoint;
    OwnedPixelBuffer m_protectedMask;  // without samples until there is a protect point
    MVRECT m_rectProtected = {};       // it is 0 elsewhere
    platform::Pages m_square;          // a stamp reads the field as it was, and so writes here first
};

}  // namespace pixora
