#pragma once

#include "tasks/setting.h"

namespace pixora {

// The four sliders of the tone task, -100..100 each. One value out of range switches the task off.
struct CToneSetting final
    : Setting<CToneSetting, CBaseEffectSetting, &TrTaskInfo::toneSetting, 3, TASK_TONE> {
    int32_t nWhitePoint = 0;
    int32_t nBlackPoint = 0;
    int32_t nBrightness = 0;
    int32_t nContrast = 0;

    static auto Parameters(auto& r) {
        return std::tie(r.nWhitePoint, r.nBlackPoint, r.nBrightness, r.nContrast);
    }
};

}  // namespace pixora
