#pragma once

#include "pixel/lab_luv.h"
#include "pixel/pixel_buffer.h"
#include "pixel/rgb_context.h"
#include "strategies/adjuster.h"
#include "tasks/effect_task.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Strength of all colours; their lightness stays.
struct CSaturationSetting final : RecordSetting<CSaturationSetting, CSimpleEffectSetting,
                                                &TrTaskInfo::saturationSetting, TASK_SATURATION> {
    static auto Parameters(auto& r) { return std::tie(r.nSaturation); }

    bool IsNoEffect() const override { return nSaturation == 0 || !IsWithin(nSaturation, -100, 100); }
};

// What becomes of the chroma of 8-bit colours.
class CSaturationAdjuster final : public CBasicAdjuster {
public:
    CSaturationAdjuster() : CBasicAdjuster(LINE_STRATEGY) {}

    // Draws the line for -100..100 percent.
    HRESULT SetSaturation(double dSaturation);
};

// Works in L*a*b*, but takes colour away from the working space in L*u*v*.
class CSaturationControl final : public CBaseEffect {
public:
    // Both buffers may be the same.
    HRESULT SetSaturationEffect(const PixelBuffer& pixelBufferIn, const PixelBuffer& pixelBufferOut,
                                const CSaturationSetting& setting) const;

    const CLUVColorContext& LUVContext() const { return m_LUVColorContext; }

private:
    HRESULT Saturate8Bit(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                         int32_t nSaturation) const;

    const CSRGBColorContext m_RGBColorContext{GammaMode::Linear};
    const CLUVColorContext m_LUVColorContext;
};

TaskRows SaturationTasks();

}  // namespace pixora
