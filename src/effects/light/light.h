#pragma once

#include "tasks/info_setting.h"

namespace pixora {

// Pulls highlights down and lifts shadows.
struct CLightDetailSetting final
    : Setting<CLightDetailSetting, CBaseEffectSetting, &TrTaskInfo::toneSetting, 11, TASK_LIGHT> {
    static constexpr bool kVersionCounts = true;

    int32_t nRecovery = 0;      // -100..100
    int32_t nFillLight = 0;     // -100..100
    float fResizeRatio = 1.0f;  // size of the picture over that of the image that renders it

    static auto Parameters(auto& r) { return std::tie(r.nRecovery, r.nFillLight); }

    bool IsNoEffect() const override {
        return !IsWithin(nRecovery, -100, 100) || !IsWithin(nFillLight, -100, 100) ||
               (nRecovery == 0 && nFillLight == 0);
    }
};

// How the tones of the whole picture are spread, which shapes the curves of the light task.
struct CLightInfoSetting final : PictureInfoSetting<CLightInfoSetting, 12, TASK_LIGHT_INFO> {
    static constexpr bool kHasVideoMode = true;
};

}  // namespace pixora
