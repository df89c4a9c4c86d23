#pragma once

#include "effects/tone/tone.h"
#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Brightness and contrast, -100..100 for each mask. The exposure in the same record is a task of its own.
struct CMaskToneSettingArray final
    : MaskedSetting<CMaskToneSettingArray, &TrTaskInfo::toneMaskSetting, TASK_TONE_MASK, CToneSetting> {
    static auto Parameters(auto& r) { return std::tie(r.nBrightness, r.nContrast); }

    bool IsNoEffect() const override {
        return AmountsHaveNoEffect(vecMaskSetting, 100, &CToneSetting::nBrightness, &CToneSetting::nContrast);
    }
};

// In the working space the masks' amounts add up, and hues stay. In 8-bit sRGB what each mask's curves would
// change adds up.
class CMaskToneAdjuster final : public CBaseEffect {
public:
    HRESULT AdjustMaskTone(const PixelBuffer& input, const PixelBuffer& output,
                           std::span<const MaskView> masks, const CMaskToneSettingArray& setting) const;
};

TaskRows ToneMaskTasks();

}  // namespace pixora
