#pragma once

#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Saturation in percent, -100..100 for each mask. Where masks overlap, their shares add up.
struct CMaskSaturationSettingArray final
    : MaskedSetting<CMaskSaturationSettingArray, &TrTaskInfo::saturationMaskSetting, TASK_SATURATION_MASK> {
    static auto Parameters(auto& r) { return std::tie(r.nSaturation); }

    bool IsNoEffect() const override {
        return AmountsHaveNoEffect(vecMaskSetting, 100, &SaturationSetting::nSaturation);
    }
};

// Scales the saturation of HSV. All pixels go there and back, also those outside the masks.
class CMaskSaturationAdjuster final : public CBaseEffect {
public:
    HRESULT AdjustMaskSaturation(const PixelBuffer& input, const PixelBuffer& output,
                                 std::span<const MaskView> masks,
                                 const CMaskSaturationSettingArray& setting) const;
};

TaskRows SaturationMaskTasks();

}  // namespace pixora
