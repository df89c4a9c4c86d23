#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// Sharpens or softens the lightness, -100..100 for each mask. All masks share the radius of the first.
struct CMaskSharpnessSettingArray final
    : MaskedSetting<CMaskSharpnessSettingArray, &TrTaskInfo::sharpnessMaskSetting, 25, TASK_SHARPNESS_MASK> {
    static auto Parameters(auto& r) { return std::tie(r.nAmount, r.fRadius); }
};

}  // namespace pixora
