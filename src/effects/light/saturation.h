#pragma once

#include "tasks/setting.h"

namespace pixora {

// Strength of all colours; their lightness stays.
struct CSaturationSetting final
    : Setting<CSaturationSetting, CSimpleEffectSetting, &TrTaskInfo::saturationSetting, 53, TASK_SATURATION> {
    int32_t nSaturation = 0;  // -100..100 percent

    static auto Parameters(auto& r) { return std::tie(r.nSaturation); }
};

}  // namespace pixora
