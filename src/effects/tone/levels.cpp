/*
 * Turns pairs of input and output levels into look-up tables and sends pictures through them.
 * GenerateEffectData has to fill the data before an Apply method reads it, and both settings reach
 * DrawLevels, which sets the boundary and the points of the adjuster. The tasks at the end take
 * the prepared data from the call and hand it to the engine. s_lEnableProPhotoRGB is read while
 * the data is made, so a change of it needs new data.
 */
#include "effects/tone/levels.h"

#include <cmath>

#include "runtime/configuration.h"

namespace pixora {
namespace {

bool IsIdentity(const LevelPivots& pivots, int32_t nCount) {
    // Pairs from nCount on don't count, and with no pairs the empty range compares equal, so a
    // count of 0 means no effect.
    return std::equal(pivots.nInput, pivots.nInput + nCount, pivots.nOutput);
}

HRESULT DrawLevels(const LevelPivots& pivots, int32_t nCount, CBasicAdjuster& curve) {
    if (!s_lEnableProPhotoRGB) {
        CHECK_HR(curve.SetBoundary(255));
        return curve.SetCurvePoints(pivots.nInput, pivots.nOutput, nCount);
    }
    CHECK_HR(curve.SetBoundary(65535));
    // The setting is const, so the conversion below overwrites a copy.
    LevelPivots linear = pivots;
    for (int32_t* const levels : {linear.nInput, linear.nOutput}) {
        for (int32_t i = 0; i < nCount; ++i) {
            // Comes before the power, as a negative base with the exponent 1.8 would give NaN.
            if (!IsWithin(levels[i], 0, 255)) return E_INVALIDARG;
            // Takes a level to linear light on the 16-bit scale: 128 / 255 to the power of 1.8 is
            // about 0.2892, which makes 18953 of 65535.
            levels[i] = curve.LevelAt(std::pow(levels[i] / 255.0, 1.8));
        }
    }
    return curve.SetCurvePoints(linear.nInput, linear.nOutput, nCount);
}

}  // namespace

bool CToneLevelSetting::IsNoEffect() const {
    return std::all_of(std::begin(channels), std::end(channels),
                       [&](const LevelPivots& pivots) { return IsIdentity(pivots, nCount); });
}

bool CToneLevelRGBSetting::IsNoEffect() const {
    return IsIdentity(pivots, nCount);
}

HRESULT CToneLevelControl::GenerateEffectData(const CToneLevelSetting& setting, CToneLevelData& data) const {
    DbgLog("[CToneLevelControl] GenerateEffectData start");
    CBasicAdjuster curve(CARDINAL_STRATEGY);
    CHECK_HR(data.Generate(curve, [&](int channel, CBasicAdjuster& adjuster) {
        return DrawLevels(setting.channels[channel], setting.nCount, adjuster);
    }));
    DbgLog("[CToneLevelControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CToneLevelControl::GenerateEffectData(const CToneLevelRGBSetting& setting,
                                              CToneLevelRGBData& data) const {
    DbgLog("[CToneLevelControl] GenerateEffectData start");
    CBasicAdjuster curve(CARDINAL_STRATEGY);
    CHECK_HR(DrawLevels(setting.pivots, setting.nCount, curve));
    CHECK_HR(curve.GetRuleTable(data.curve));
    DbgLog("[CToneLevelControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CToneLevelControl::ApplyToneMapping(const PixelBuffer& in, const PixelBuffer& out,
                                            const CToneLevelData& data) const {
    return data.Apply(in, out);
}

HRESULT CToneLevelControl::ApplyToneRGBMapping(const PixelBuffer& in, const PixelBuffer& out,
                                               const CToneLevelRGBData& data) const {
    return CRGBMappingStrategy::ApplyMapping(data.curve, in, out);
}

// ---- Tasks ----

namespace {

struct CSetLevel final : EffectTask<CToneLevelControl, CToneLevelSetting, CToneLevelData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyToneMapping(call.in, call.out, *call.data);
    }
};

struct CSetLevelRGB final : EffectTask<CToneLevelControl, CToneLevelRGBSetting, CToneLevelRGBData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyToneRGBMapping(call.in, call.out, *call.data);
    }
};

}  // namespace

TaskRows LevelTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetLevel>(TASK_LEVEL, EFFECT_VERSION_3),
        MakeTaskRow<CSetLevelRGB>(TASK_LEVEL_RGB, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
