#pragma once

#include <memory>
#include <span>
#include <vector>

#include "effects/colour/hsl.h"
#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// HSL with sliders of its own for each mask.
struct CHSVMaskSetting final
    : MaskedSetting<CHSVMaskSetting, &TrTaskInfo::hslColorMaskSetting, TASK_HSL_COLOR_MASK, CHSVSetting> {
    static constexpr bool kOwnsEntries = true;

    // The effect data is made from the hues alone.
    bool IsEqualParam(const CBaseTaskInfo* other) const override {
        const auto* same = SameTask(other);
        return same && HasSameEntries(*same, [](const CHSVSetting& a, const CHSVSetting& b) {
                   return std::equal(std::begin(a.nHue), std::end(a.nHue), b.nHue);
               });
    }
};

struct CHSVMaskData final : CBaseEffectData {
    std::vector<std::unique_ptr<HueTable>> hueTables;  // for each entry; null where it moves no hue
};

// Draws no curves: the sliders of all masks add up, and the sum moves a pixel along the curves of +100 or
// -100, as many times as it takes. So it differs a little from HSL of the whole picture.
class CMaskHSVColorControl final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CHSVMaskSetting& setting, CHSVMaskData& data) const;

    // An entry with a slider beyond -1000..1000 counts as all 0. E_NOTIMPL for 8-bit samples.
    HRESULT ApplyMaskHSVMapping(const PixelBuffer& in, const PixelBuffer& out,
                                std::span<const MaskView> masks, std::span<const CHSVSetting> entries,
                                const CHSVMaskData& data) const;
};

TaskRows HslMaskTasks();

}  // namespace pixora
