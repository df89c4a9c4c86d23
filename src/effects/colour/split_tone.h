#pragma once

#include "effects/tone/channel_tables.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Colours the highlights with one hue and the shadows with another.
struct CSplitToneEffectSetting final : RecordSetting<CSplitToneEffectSetting, CBaseEffectSetting,
                                                     &TrTaskInfo::splitToneSetting, TASK_SPLIT_TONE> {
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

// Draws a curve for each channel. It rises where the channel is strong in the colour of the highlights or
// shadows, and sinks where it is weak.
class CSplitToneEffect final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CSplitToneEffectSetting& setting, ChannelTables& data) const;

    // E_NOTIMPL for 8-bit samples.
    HRESULT ApplySplitTone(const PixelBuffer& in, const PixelBuffer& out, const ChannelTables& data) const;
};

TaskRows SplitToneTasks();

}  // namespace pixora
