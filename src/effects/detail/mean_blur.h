#pragma once

#include <span>

#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// A box blur inside one mask.
struct CMaskBlurSetting final
    : Setting<CMaskBlurSetting, CBaseMaskSettingArray, &TrTaskInfo::blurMaskSetting, TASK_BLUR_MASK> {
    double dAmount = 0.0;  // radius in percent of a hundredth of the longer side

    static auto Parameters(auto& r) { return std::tie(r.dAmount); }

    std::optional<bool> HasInverseBrush() const override { return true; }
    bool IsNoEffect() const override { return !(dAmount > 0); }
};

// The same for each mask.
struct CMaskBlurSettingArray final
    : MaskedSetting<CMaskBlurSettingArray, &TrTaskInfo::meanBlurMaskSetting, TASK_MEAN_BLUR_MASKS> {
    static auto Parameters(auto& r) { return std::tie(r.dAmount); }

    // The reserved bytes of the host's entries stay as they are.
    static void CopyEntry(BlurMaskSetting& to, const BlurMaskSetting& from) {
        to.dAmount = from.dAmount;
        to.mask = from.mask;
    }

    bool IsNoEffect() const override {
        return std::ranges::none_of(vecMaskSetting, [](const auto& entry) { return entry.dAmount > 0; });
    }
};

// Softens a picture under masks, with two box blurs in a row.
class CBlurControl final : public CBaseEffect {
public:
    // Lowered until its window fits into the picture.
    static int32_t GetBlurRadius(int32_t nImgWidth, int32_t nImgHeight, double dAmount);

    // Each entry blurs what the one before has left, so their margins add up.
    static int32_t GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight,
                                   std::span<const BlurMaskSetting> settings);

    // Blurs a buffer where it stands. Transparent pixels give colour only where no others are near.
    static HRESULT GetBlur(const PixelBuffer& pixelBufferBlur, int32_t nRadius);

    // Blends the blur into the picture; all three have one size.
    static HRESULT ApplyBlur(const PixelBuffer& picture, const PixelBuffer& blur, const MaskView& mask);

    // Blurs a rectangle of a block under each mask by its setting, one after the other; what lies around it
    // may change too. E_INVALIDARG for a mask that is missing or smaller than the block.
    static HRESULT BlurUnderMasks(const PixelBuffer& block, const MVRECT& rectWanted, int32_t nImgWidth,
                                  int32_t nImgHeight, std::span<const BlurMaskSetting> settings,
                                  std::span<const MaskView> masks);
};

TaskRows MeanBlurTasks();

}  // namespace pixora
