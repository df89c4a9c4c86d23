#pragma once

#include <algorithm>

#include "strategies/mapping_rules.h"
#include "tasks/effect_task.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// The four sliders of the tone task, -100..100 each. One value out of range switches the task off.
struct CToneSetting final : Setting<CToneSetting, CBaseEffectSetting, &TrTaskInfo::toneSetting, TASK_TONE> {
    int32_t nWhitePoint = 0;
    int32_t nBlackPoint = 0;
    int32_t nBrightness = 0;
    int32_t nContrast = 0;

    static auto Parameters(auto& r) {
        return std::tie(r.nWhitePoint, r.nBlackPoint, r.nBrightness, r.nContrast);
    }

    bool IsNoEffect() const override {
        const auto [lowest, highest] = std::minmax({nWhitePoint, nBlackPoint, nBrightness, nContrast});
        return lowest < -100 || highest > 100 || (lowest == 0 && highest == 0);
    }
};

// The four sliders as one curve.
struct CToneData final : CBaseEffectData {
    RuleTable curve;
};

// Brightens, darkens and spreads the tones of a picture and keeps its hues.
class CToneControl : public CBaseEffect {
public:
    virtual HRESULT GenerateEffectData(const CToneSetting& setting, CToneData& data) const;
    virtual HRESULT SetTone(const PixelBuffer& in, const PixelBuffer& out, const CToneData& data) const;
};

// Keeps the hue where the curve clips, too.
class CToneControl6 : public CToneControl {
public:
    HRESULT SetTone(const PixelBuffer& in, const PixelBuffer& out, const CToneData& data) const override;
};

// Has other curves for white and black point.
class CToneControl8 final : public CToneControl6 {
public:
    HRESULT GenerateEffectData(const CToneSetting& setting, CToneData& data) const override;
};

TaskRows ToneTasks();

}  // namespace pixora
