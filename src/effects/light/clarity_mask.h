#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// Local contrast, -100..100 for each mask. Where masks overlap, their shares add up.
struct CMaskClaritySettingArray final
    : MaskedSetting<CMaskClaritySettingArray, &TrTaskInfo::clarityMaskSetting, 26, TASK_CLARITY_MASK> {
    static auto Parameters(auto& r) { return std::tie(r.nClarity); }
};

}  // namespace pixora
