#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// Hue, saturation and luminance of eight hue bands: red, orange, yellow, green, aqua, blue, purple, magenta.
// All values -100..100.
struct CHSVSetting final
    : Setting<CHSVSetting, CBaseEffectSetting, &TrTaskInfo::hslColorSetting, 2, TASK_HSL_COLOR> {
    int32_t nHue[8] = {};
    int32_t nSaturation[8] = {};
    int32_t nLuminance[8] = {};
    int32_t nMasterSaturation = 0;  // all bands

    static auto Parameters(auto& r) {
        return std::tie(r.nHue, r.nSaturation, r.nLuminance, r.nMasterSaturation);
    }
};

// The same for each mask.
struct CHSVMaskSetting final
    : MaskedSetting<CHSVMaskSetting, &TrTaskInfo::hslColorMaskSetting, 40, TASK_HSL_COLOR_MASK, CHSVSetting> {
    static constexpr bool kOwnsEntries = true;

    // The effect data is made from the hues alone.
    bool IsEqualParam(const CBaseTaskInfo* other) const override {
        const auto* same = SameTask(other);
        return same && HasSameEntries(*same, [](const CHSVSetting& a, const CHSVSetting& b) {
                   return std::equal(std::begin(a.nHue), std::end(a.nHue), b.nHue);
               });
    }
};

}  // namespace pixora
