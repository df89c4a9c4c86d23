#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// Saturation in percent, -100..100 for each mask. Where masks overlap, their shares add up.
struct CMaskSaturationSettingArray final
    : MaskedSetting<CMaskSaturationSettingArray, &TrTaskInfo::saturationMaskSetting, 27,
                    TASK_SATURATION_MASK> {
    static auto Parameters(auto& r) { return std::tie(r.nSaturation); }
};

}  // namespace pixora
