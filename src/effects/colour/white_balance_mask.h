#pragma once

#include "effects/colour/white_balance.h"
#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// A white balance for each mask.
template <class Self>
struct MaskWBSetting : MaskedSetting<Self, &TrTaskInfo::whiteBalanceMaskSetting, TASK_WHITE_BALANCE_MASK> {
    static constexpr bool kVersionCounts = true;

    static auto Parameters(auto& r) {
        return std::tie(r.nWhitePointTemperature, r.nWhitePointTint, r.nTemperature, r.nTint);
    }

    bool IsNoEffect() const override {
        const auto isOutOfRange = [](const auto& light) {
            return !IsLightInRange(light.nTemperature, light.nTint);
        };
        const auto isAsShot = [](const auto& light) {
            return light.nTemperature == light.nWhitePointTemperature && light.nTint == light.nWhitePointTint;
        };
        return std::ranges::any_of(this->vecMaskSetting, isOutOfRange) ||
               std::ranges::all_of(this->vecMaskSetting, isAsShot);
    }
};

struct CMaskWBSettingArray final : MaskWBSetting<CMaskWBSettingArray> {};

// From effect version 4 on.
struct CMaskWBSettingArray4 final : MaskWBSetting<CMaskWBSettingArray4> {
    CMaskWBSettingArray4() { eEffectVersion = EFFECT_VERSION_4; }
};

// Adds up what the matrix of each mask would change. Unlike the white balance of the whole picture it takes
// no care of highlights and blues.
template <class Temperature, class Setting>
class MaskWhiteBalanceAdjuster final : public CBaseEffect {
public:
    // E_INVALIDARG, in the working space, for a white point that is no light.
    HRESULT AdjustMaskWhiteBalance(const PixelBuffer& input, const PixelBuffer& output,
                                   std::span<const MaskView> masks, const Setting& setting) const;

private:
    const Temperature m_colorTemperature{};
};
using CMaskWhiteBalanceAdjuster = MaskWhiteBalanceAdjuster<CColorTemperature, CMaskWBSettingArray>;
using CMaskWhiteBalanceAdjuster4 = MaskWhiteBalanceAdjuster<CColorTemperature4, CMaskWBSettingArray4>;

TaskRows WhiteBalanceMaskTasks();

}  // namespace pixora
