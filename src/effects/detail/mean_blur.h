#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// A box blur inside one mask.
struct CMaskBlurSetting final
    : Setting<CMaskBlurSetting, CBaseMaskSettingArray, &TrTaskInfo::blurMaskSetting, 30, TASK_BLUR_MASK> {
    double dAmount = 0.0;  // radius in percent of a hundredth of the longer side

    static auto Parameters(auto& r) { return std::tie(r.dAmount); }
};

// The same for each mask. The masks stand in the array, not in its entries.
struct CMaskBlurSettingArray final : MaskedSetting<CMaskBlurSettingArray, &TrTaskInfo::meanBlurMaskSetting,
                                                   32, TASK_MEAN_BLUR_MASKS, CMaskBlurSetting> {};

}  // namespace pixora
