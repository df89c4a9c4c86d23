/*
 * Draws a table for each mask that gives the toned colour for every HSV value, and sends the
 * pixels under the masks through it. GenerateEffectData comes first and leaves one table per tint
 * in CTintData, in the order of the settings. ApplyBWTint then only reads them, so masks and
 * tables have to match in number and order. The single tint and the list of tints share the
 * drawing through DrawTables.
 */
#include "effects/colour/tint.h"

#include <algorithm>

#include "pixel/hsv.h"
#include "pixel/working_space.h"
#include "runtime/check.h"
#include "strategies/adjuster.h"
#include "tasks/masked_strips.h"
#include "tasks/masked_task.h"

#define PIXORA_INL "effects/colour/grey.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/tint.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The saturation of the tint at each value: nearly full in the shadows whatever the colour's own is. Only a
// very strong colour reaches black and white too.
HRESULT DrawSaturation(int32_t nSaturation, CBasicAdjuster& curve) {
    // Up to a saturation of 0.8 t is 0; at 0.9 it is 0.45 and at 1 it is 0.9. It lifts both ends
    // of the curve and leaves the middle point alone.
    const double t = 4.5 * std::max(nSaturation / double{kHsvFull} - 0.8, 0.0);
    return curve.SetCurvePointsWithSlope(
        {0, 9792, kHsvFull}, {curve.LevelAt(0.015 + t), 32314, curve.LevelAt(t)}, {5.0, 0.1, -3.0});
}

// The share of the tint against grey at each value.
HRESULT DrawWeighting(double dAmount, CBasicAdjuster& curve) {
    // An amount of 50 gives a share of 0.75 at black that falls to 0 at white, an amount of 100
    // one that falls from 1 to 0.2. Up to 50 the tint fades out completely towards white.
    const double a = dAmount / 100;
    return curve.SetCurvePointsWithSlope(
        {0, kHsvFull}, {curve.LevelAt(0.5 * a + 0.5), curve.LevelAt(0.4 * std::max(a - 0.5, 0.0))},
        {-1.0, -1.0});
}

HRESULT DrawTable(std::span<const uint16_t, 3> RGB, double dAmount, std::vector<CTintData::Colour>& table) {
    uint16_t red = RGB[0], green = RGB[1], blue = RGB[2];
    CHECK_HR(g_ROMMRGBColorContext.SRGBToProPhotoRGB(red, green, blue, 65535));
    int32_t nHue = 0, nSaturation, nValue;
    // Only hue and saturation are used from here on, since the table runs through all values
    // itself.
    RGB16ToHSV(red, green, blue, nHue, nSaturation, nValue);
    // Cleared first, so that a reused table ends up empty, and the pixels plain grey, for a tint
    // without saturation or an amount of 0.
    table.clear();
    if (nSaturation == 0 || dAmount == 0.0) return S_OK;

    // The adjusters draw their curves into these vectors, which therefore have to outlive them.
    // The extra entry is there because kHsvFull itself is an index.
    std::vector<uint32_t> saturation(kHsvFull + 1), weighting(kHsvFull + 1);
    CBasicAdjuster tintSatuation(saturation.data(), kHsvFull + 1, C1SPLINE_STRATEGY);
    CBasicAdjuster tintWeighting(weighting.data(), kHsvFull + 1, C1SPLINE_STRATEGY);
    CHECK_HR(DrawSaturation(nSaturation, tintSatuation));
    CHECK_HR(DrawWeighting(dAmount, tintWeighting));

    table.resize(kHsvFull + 1);
    for (int32_t value = 0; value <= kHsvFull; ++value) {
        HSVToRGB16(nHue, saturation[value], value, red, green, blue);
        const double w = weighting[value] / double{kHsvFull};
        const auto mix = [&](uint16_t tint) {
            return static_cast<float>(tint * w + SampleOfValue(value) * (1 - w));
        };
        table[value] = {mix(blue), mix(green), mix(red)};
    }
    return S_OK;
}

template <class Tint>
HRESULT DrawTables(std::span<const Tint> tints, CTintData& data) {
    DbgLog("[CHSVColorControl] GenerateEffectData start");
    data.tables.resize(tints.size());
    for (size_t i = 0; i < tints.size(); ++i)
        CHECK_HR(DrawTable(tints[i].RGB, tints[i].dAmount, data.tables[i]));
    DbgLog("[CHSVColorControl] GenerateEffectData end");
    return S_OK;
}

}  // namespace

HRESULT CBWTintControl::GenerateEffectData(const CTintSetting& setting, CTintData& data) const {
    // A single setting is a list of one, so it yields exactly one table.
    return DrawTables<CTintSetting>({&setting, 1}, data);
}

HRESULT CBWTintControl::GenerateEffectData(const CBWTintMaskSettingArray& setting, CTintData& data) const {
    return DrawTables<TintSetting>(setting.vecMaskSetting, data);
}

HRESULT CBWTintControl::ApplyBWTint(const PixelBuffer& in, const PixelBuffer& out,
                                    std::span<const MaskView> masks, const CTintData& data) const {
    CHECK_HR(Needs16Bits(in));
    CHECK_HR(CheckMasks(masks, data.tables.size(), in));
    return ChangeStrips<INSTRUCTION_SETS(TintInMasks)>(in, out, masks, data);
}

namespace {

struct CSetBWTint final : MaskedEffectTask<CBWTintControl, CTintSetting, CTintData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyBWTint(call.in, call.out, call.taskData.masks, *call.data);
    }
};

struct CSetBWTintMask final : MaskedEffectTask<CBWTintControl, CBWTintMaskSettingArray, CTintData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyBWTint(call.in, call.out, call.taskData.masks, *call.data);
    }
};

}  // namespace

TaskRows TintTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetBWTint>(TASK_BW_TINT, EFFECT_VERSION_3),
        MakeTaskRow<CSetBWTintMask>(TASK_BW_TINT_MASKS, EFFECT_VERSION_7),
    };
    return kRows;
}

}  // namespace pixora
