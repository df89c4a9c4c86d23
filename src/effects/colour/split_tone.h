#pragma once

#include "tasks/setting.h"

namespace pixora {

// Colours the highlights with one hue and the shadows with another.
struct CSplitToneEffectSetting final : Setting<CSplitToneEffectSetting, CBaseEffectSetting,
                                               &TrTaskInfo::splitToneSetting, 15, TASK_SPLIT_TONE> {
    float fHighlightHue = 0.0f;         // 0..360 degrees
    float fHighlightSaturation = 0.0f;  // 0..100 percent
    float fBalance = 0.0f;              // -100..100
    float fShadowHue = 0.0f;            // 0..360 degrees
    float fShadowSaturation = 0.0f;     // 0..100 percent

    static auto Parameters(auto& r) {
        return std::tie(r.fHighlightHue, r.fHighlightSaturation, r.fBalance, r.fShadowHue,
                        r.fShadowSaturation);
    }

    bool IsNoEffect() const override {
        const bool bValid = IsWithin(fHighlightHue, 0, 360) && IsWithin(fHighlightSaturation, 0, 100) &&
                            IsWithin(fBalance, -100, 100) && IsWithin(fShadowHue, 0, 360) &&
                            IsWithin(fShadowSaturation, 0, 100);
        return !bValid || (fHighlightSaturation == 0.0f && fShadowSaturation == 0.0f);
    }
};

}  // namespace pixora
