#pragma once

#include "tasks/mask_view.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Whitens the teeth inside a mask.
struct CMaskToothSetting final
    : Setting<CMaskToothSetting, CBaseMaskSettingArray, &TrTaskInfo::toothSetting, TASK_TOOTH_WHITENING> {
    int32_t nAmount = 0;      // 0..100, takes colour away and brightens; 0 only brightens, as much as 20
    int32_t nThreshold = -1;  // 0..65535, linear; darker pixels only lose colour; negative: task off

    static auto Parameters(auto& r) { return std::tie(r.nAmount, r.nThreshold); }

    std::optional<bool> HasInverseBrush() const override { return false; }
    bool IsNoEffect() const override { return nThreshold < 0 || !IsWithin(nAmount, -255, 255); }
};

// Takes saturation away, then brightens what is lighter than the threshold. Only in the working space. All
// pixels go to HSV and back, also those outside the mask.
class CMaskWhitenToothAdjuster final : public CBaseEffect {
public:
    HRESULT AdjustMaskWhitenTooth(const PixelBuffer& input, const PixelBuffer& output,
                                  std::span<const MaskView> masks, const CMaskToothSetting& setting) const;
};

TaskRows ToothWhiteningTasks();

}  // namespace pixora
