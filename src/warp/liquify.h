#pragma once

#include "tasks/setting.h"

namespace pixora {

// Brush strokes that push the picture about.
struct CLiquifySetting final
    : Setting<CLiquifySetting, CBaseWarpSetting, &TrTaskInfo::liquifySetting, 54, TASK_LIQUIFY> {
    int32_t nLiquifyParam = 0;  // kept for the host
    int32_t nBrushMaskID = -1;  // strokes that hold those of nWarpMaskID back; negative: none

    static auto Parameters(auto& r) { return std::tie(r.nLiquifyParam, r.nWarpMaskID, r.nBrushMaskID); }

    bool IsNoEffect() const override { return nWarpMaskID < 0 && nBrushMaskID < 0; }

    HRESULT GetMaskList(std::vector<pairMaskID>& masks) const override {
        masks.emplace_back(MASK_TYPE_BRUSH, nBrushMaskID);
        return S_OK;
    }
};

}  // namespace pixora
