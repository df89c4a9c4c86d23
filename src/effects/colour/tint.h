#pragma once

#include <array>
#include <span>
#include <vector>

#include "pixel/pixel_buffer.h"
#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Also for a colour out of range.
bool HasNoTint(const auto& tint) {
    return std::ranges::max(tint.RGB) > 255 || !(tint.dAmount > 0.0);
}

// Grey with a tint, inside one mask.
struct CTintSetting final
    : Setting<CTintSetting, CBaseMaskSettingArray, &TrTaskInfo::tintSetting, TASK_BW_TINT> {
    uint16_t RGB[3] = {};  // sRGB, 0..255
    double dAmount = 0.0;  // 0..100 percent

    static auto Parameters(auto& r) { return std::tie(r.RGB, r.dAmount); }

    std::optional<bool> HasInverseBrush() const override { return true; }
    bool IsNoEffect() const override { return HasNoTint(*this); }
};

// Grey with a tint of its own for each mask.
struct CBWTintMaskSettingArray final
    : MaskedSetting<CBWTintMaskSettingArray, &TrTaskInfo::bwTintMaskSetting, TASK_BW_TINT_MASKS> {
    static auto Parameters(auto& r) { return std::tie(r.RGB, r.dAmount); }

    bool IsNoEffect() const override { return std::ranges::all_of(vecMaskSetting, HasNoTint<TintSetting>); }
};

struct CTintData final : CBaseEffectData {
    struct Colour {
        float blue, green, red;
    };
    // For each mask, what a grey of each HSV value becomes. Empty where it stays grey.
    std::vector<std::vector<Colour>> tables;
};

// Turns what each mask covers grey and then tones it, one mask after the other.
class CBWTintControl final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CTintSetting& setting, CTintData& data) const;
    HRESULT GenerateEffectData(const CBWTintMaskSettingArray& setting, CTintData& data) const;

    // E_NOTIMPL for 8-bit samples.
    HRESULT ApplyBWTint(const PixelBuffer& in, const PixelBuffer& out, std::span<const MaskView> masks,
                        const CTintData& data) const;
};

TaskRows TintTasks();

}  // namespace pixora
