#pragma once

#include <span>

#include "effects/light/detail_filter.h"
#include "effects/light/light_info.h"
#include "effects/light/light_mask.h"
#include "platform/pages.h"
#include "strategies/mapping_detail.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Pulls highlights down and lifts shadows.
struct CLightDetailSetting final
    : Setting<CLightDetailSetting, CBaseEffectSetting, &TrTaskInfo::toneSetting, TASK_LIGHT> {
    static constexpr bool kVersionCounts = true;

    int32_t nRecovery = 0;      // -100..100
    int32_t nFillLight = 0;     // -100..100
    float fResizeRatio = 1.0f;  // size of the buffer against the picture's: 0.5 for half the size

    static auto Parameters(auto& r) { return std::tie(r.nRecovery, r.nFillLight); }

    void ScaleBy(const Scale& scale) override { fResizeRatio = 1 / scale.HostPixels(); }

    bool IsNoEffect() const override {
        return !IsWithin(nRecovery, -100, 100) || !IsWithin(nFillLight, -100, 100) ||
               (nRecovery == 0 && nFillLight == 0);
    }
};

// ---- Versions 3 to 5: one curve, laid on through the mask of light_mask.h ----
// Sizes are those of the whole picture, in every version.

struct CLightDetailData final : CBaseEffectData {
    RuleTable curve;  // recovery after fill light
    LightInfoResult lightInfo;

    // For version 4.
    SaturationTables saturation;
    int32_t nSatTablesBoundary = 0;  // that they were drawn for

    // A full mask brightens by e to this power.
    double GradientWeight() const { return 0.125 * lightInfo.fMinGradient; }
};

class CLightDetailControl final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CLightDetailSetting& setting, const LightInfoResult& lightInfo,
                               CLightDetailData& data) const;
    MaskRadii GetMaskRadii(const CLightDetailSetting& setting, int32_t nImgWidth, int32_t nImgHeight) const;
    static constexpr auto GetLumiGradientMask = &GetLumiGradientMask3;

    // Both buffers may be the same.
    HRESULT SetLighting(const PixelBuffer& in, const PixelBuffer& out, const PixelBuffer& gradientMask,
                        const CLightDetailData& data) const;
};

// Shapes its curves by the histogram, and takes saturation from what it lifts.
class CLightDetailControl4 final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CLightDetailSetting& setting, const LightInfoResult& lightInfo,
                               CLightDetailData& data) const;
    MaskRadii GetMaskRadii(const CLightDetailSetting& setting, int32_t nImgWidth, int32_t nImgHeight) const;
    static constexpr auto GetLumiGradientMask = &GetLumiGradientMask4;

    HRESULT SetLighting(const PixelBuffer& in, const PixelBuffer& out, const PixelBuffer& gradientMask,
                        const CLightDetailData& data) const;
};

// ---- From version 6 on: two curves, laid on by the filter of detail_filter.h ----

struct CLightDetailData6 final : CBaseEffectData {
    platform::Pages curves;

    std::span<const LightTones> Curves() const {
        return {curves.Data<LightTones>(), curves.Size() / sizeof(LightTones)};
    }
};

// Has the curves of version 4.
class CLightDetailControl6 : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CLightDetailSetting& setting, const LightInfoResult& lightInfo,
                               CLightDetailData6& data) const;

    // Both buffers may be the same.
    HRESULT SetLDFEffect(const PixelBuffer& in, const PixelBuffer& out, const FilterPlace& place,
                         const CLightDetailData6& data) const;
};

class CLightDetailControl8 final : public CLightDetailControl6 {
public:
    HRESULT GenerateEffectData(const CLightDetailSetting& setting, const LightInfoResult& lightInfo,
                               CLightDetailData6& data) const;
};

TaskRows LightTasks();

}  // namespace pixora
