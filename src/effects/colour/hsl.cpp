/*
 * Turns the HSL sliders into a hue table and tone curves, and maps 16-bit pictures through them.
 * GenerateEffectData must come first: it sets the activity flags and brings up to date only the
 * tables whose flag is set. GetHslPivots gives the shape of a curve as a few points, which
 * UpdateGroup hands to the BandCurves of a group. ApplyHSVMapping then reads the finished data and
 * changes none of it. The mask and OpenCL variants take their curves from the same GetHslPivots.
 */
#include "effects/colour/hsl.h"

#include <algorithm>

#include "pixel/hsv_strip.h"
#include "runtime/check.h"
#include "tasks/effect_task.h"

#define PIXORA_INL "effects/colour/hue_bands.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/hsl_steps.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/hsl.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The numbers below are the character of the sliders; stored edits rely on them.

CurvePivots SaturationPivots(HslCurve eCurve, double v) {
    // The 0.5 in the sums makes the cut to whole numbers round to nearest. At -50 both saturation
    // curves end at 326.4 * -50 + 32640.5 = 16320.5, kept as 16320, so full saturation is halved.
    if (v < 0) {
        if (eCurve != HSL_VALUE_CURVE) return {{0, 0}, {32640, 326.4 * v + 32640.5}};
        return {{0, 0}, {16320.5 - 32.64 * v, 65.28 * v + 16320.5}, {32640, 32640.5 + 65.28 * v}};
    }
    // An empty result means no change, so a gain of saturation leaves the value alone.
    if (eCurve == HSL_VALUE_CURVE) return {};
    if (eCurve == HSL_SATURATION_CURVE) {
        return {{0, 0}, {13056.5 - 32.64 * v, 114.24 * v + 13056.5}, {32640, 32640}};
    }
    return {{0, 0}, {13056.5 - 16.32 * v, 65.28 * v + 13056.5}, {32640, 32640}};
}

CurvePivots LuminancePivots(HslCurve eCurve, double v) {
    if (eCurve == HSL_BRIGHT_SATURATION_CURVE) return {};
    if (eCurve == HSL_SATURATION_CURVE) {
        // The point slides along the diagonal on which input and output add up to full. At +100 it
        // is (26112, 6528), so lighter colours lose saturation; at -100 it is (9792, 22848), and
        // darker ones gain it.
        const double way = (v < 0 ? 65.28 : 97.92) * v;
        return {{0, 0}, {16320.5 + way, 16320.5 - way}, {32640, 32640}};
    }
    if (v > 0) return {{0, 0}, {1632, 8.16 * v + 1632.5}, {13056, 130.56 * v + 13056.5}, {32640, 32640}};
    return {{0, 0}, {1632, 9.792 * v + 1632.5}, {16320.5 - 97.92 * v, 97.92 * v + 16320.5}, {32640, 32640}};
}

// A higher master saturation spares the dark skin tones, which are red, orange and magenta.
CurvePivots MasterPivots(HslCurve eCurve, int32_t nBand, double v) {
    // At -100 full saturation still keeps 19584 of 32640, where the saturation slider of a band
    // would take it to 0.
    if (v < 0) {
        if (eCurve == HSL_VALUE_CURVE) return {{0, 0}, {16320, 16320.5 + 48.96 * v}, {32640, 32640}};
        return {{0, 0},
                {11424, 97.92 * v + 11424.5},
                {16320, 16320.5 + 130.56 * v},
                {24480, 179.52 * v + 24480.5},
                {32640, 32640.5 + 130.56 * v}};
    }
    if (eCurve == HSL_SATURATION_CURVE && nBand <= 1) {
        return {{0, 0}, {22195, 22195.7 + 48.96 * v}, {24480, 24480.5 + 48.96 * v}, {32640, 32640}};
    }
    if (eCurve == HSL_SATURATION_CURVE && nBand == 7) {
        return {{0, 0}, {14688, 16.32 * v + 14688.5}, {17952, 48.96 * v + 17952.5}, {32640, 32640}};
    }
    return SaturationPivots(eCurve, v);
}

HRESULT UpdateGroup(HslGroup eGroup, const CHSVSetting& setting, BandCurves& curves) {
    return curves.Update([&](int32_t nSet, int32_t nBand) {
        return GetHslPivots(eGroup, static_cast<HslCurve>(nSet), nBand, GetHslSlider(setting, eGroup, nBand));
    });
}

}  // namespace

int64_t CHSVSetting::Reach() const {
    // The result is int64_t because INT32_MIN lies 2147483648 from 0, one more than int32_t can
    // hold.
    return std::max(
        {ReachOf(nHue), ReachOf(nSaturation), ReachOf(nLuminance), ReachOf({&nMasterSaturation, 1})});
}

CurvePivots GetHslPivots(HslGroup eGroup, HslCurve eCurve, int32_t nBand, int32_t nSlider) {
    // The formulas hold for -100..100. At -101 the saturation curve would end at -325, below the
    // lowest level.
    if (nSlider == 0) return {};
    if (eGroup == HSL_SATURATION) return SaturationPivots(eCurve, nSlider);
    return eGroup == HSL_LUMINANCE ? LuminancePivots(eCurve, nSlider) : MasterPivots(eCurve, nBand, nSlider);
}

int32_t GetHslSlider(const CHSVSetting& setting, HslGroup eGroup, int32_t nBand) {
    if (eGroup == HSL_MASTER) return setting.nMasterSaturation;
    return eGroup == HSL_LUMINANCE ? setting.nLuminance[nBand] : setting.nSaturation[nBand];
}

HslActivity GetHslActivity(const CHSVSetting& setting) {
    return {.bHue = ReachOf(setting.nHue) != 0,
            .bSaturation = ReachOf(setting.nSaturation) != 0,
            .bLuminance = ReachOf(setting.nLuminance) != 0,
            .bMaster = setting.nMasterSaturation != 0};
}

HRESULT CHSVColorControl::GenerateEffectData(const CHSVSetting& setting, CHSVData& data) const {
    DbgLog("[CHSVColorControl] GenerateEffectData start");
    // A slider beyond 100 makes IsNoEffect true as well, so every step is off then, not just the
    // one concerned. Curves of a step that is off keep their old shape, so the flags must be read
    // before the tables.
    static_cast<HslActivity&>(data) = setting.IsNoEffect() ? HslActivity{} : GetHslActivity(setting);
    if (data.bHue) GenerateHueTable(setting.nHue, data.hueTable);
    if (data.bSaturation) CHECK_HR(UpdateGroup(HSL_SATURATION, setting, data.saturation));
    if (data.bLuminance) CHECK_HR(UpdateGroup(HSL_LUMINANCE, setting, data.luminance));
    if (data.bMaster) CHECK_HR(UpdateGroup(HSL_MASTER, setting, data.master));
    DbgLog("[CHSVColorControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CHSVColorControl::ApplyHSVMapping(const PixelBuffer& in, const PixelBuffer& out,
                                          const CHSVData& data) const {
    CHECK_HR(Needs16Bits(in));
    return ChangeStrips<INSTRUCTION_SETS(MapHsl)>(in, out, data, HueBandTables::Get());
}

namespace {

struct CSetHSLColor final : EffectTask<CHSVColorControl, CHSVSetting, CHSVData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyHSVMapping(call.in, call.out, *call.data);
    }
};

}  // namespace

TaskRows HslTasks() {
    // Static, since the returned rows must outlive the call.
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetHSLColor>(TASK_HSL_COLOR, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
