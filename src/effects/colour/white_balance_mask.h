#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// A white balance for each mask.
template <class Self>
struct MaskWBSetting
    : MaskedSetting<Self, &TrTaskInfo::whiteBalanceMaskSetting, 23, TASK_WHITE_BALANCE_MASK> {
    static constexpr bool kVersionCounts = true;

    static auto Parameters(auto& r) {
        return std::tie(r.nWhitePointTemperature, r.nWhitePointTint, r.nTemperature, r.nTint);
    }
};

struct CMaskWBSettingArray final : MaskWBSetting<CMaskWBSettingArray> {};

// From effect version 4 on.
struct CMaskWBSettingArray4 final : MaskWBSetting<CMaskWBSettingArray4> {
    CMaskWBSettingArray4() { eEffectVersion = EFFECT_VERSION_4; }
};

}  // namespace pixora
