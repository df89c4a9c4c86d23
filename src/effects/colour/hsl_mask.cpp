/*
 * Applies the sliders of several masks to a 16-bit picture in a single run over its strips.
 * GenerateEffectData makes just the hue tables; ApplyMaskHSVMapping gathers the entries that
 * count, packs their sliders and hands them on as one Mapping. The saturation, luminance and
 * master curves do not depend on the setting: they are drawn once per process, for +100 and -100.
 * The data must come from a setting with the same hues in the same order, since tables are matched
 * to entries by index.
 */
#include "effects/colour/hsl_mask.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "pixel/hsv_strip.h"
#include "runtime/check.h"
#include "tasks/masked_strips.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

// Each hundred is one more step for every pixel.
constexpr int32_t kFarthestSlider = 1000;

// The curves at the ends of the sliders, made for the process when they are first asked for.
struct LimitCurves {
    static constexpr int32_t kSide = kHsvFull + 1;
    using Curve = std::array<uint16_t, 2 * kSide>;  // that of +100, then that of -100

    static const LimitCurves& Get() {
        // Initialised once even when several threads ask at the same time. The 15 curves take
        // about 2 MB, too much to build on a stack for each call.
        static const LimitCurves curves;
        return curves;
    }

    Curve dark, bright, value;
    Curve luminanceSaturation, luminanceValue;
    // Of the master curves, the one for the saturation of dark pixels is the one that differs
    // between bands.
    Curve masterDark[kHueBands], masterBright, masterValue;

private:
    LimitCurves() {
        // Band 0 stands for all eight wherever GetHslPivots does not look at the band.
        Draw(HSL_SATURATION, HSL_SATURATION_CURVE, 0, dark);
        Draw(HSL_SATURATION, HSL_BRIGHT_SATURATION_CURVE, 0, bright);
        Draw(HSL_SATURATION, HSL_VALUE_CURVE, 0, value);
        Draw(HSL_LUMINANCE, HSL_SATURATION_CURVE, 0, luminanceSaturation);
        Draw(HSL_LUMINANCE, HSL_VALUE_CURVE, 0, luminanceValue);
        for (int32_t i = 0; i < kHueBands; ++i) Draw(HSL_MASTER, HSL_SATURATION_CURVE, i, masterDark[i]);
        Draw(HSL_MASTER, HSL_BRIGHT_SATURATION_CURVE, 0, masterBright);
        Draw(HSL_MASTER, HSL_VALUE_CURVE, 0, masterValue);
    }

    static void Draw(HslGroup eGroup, HslCurve eCurve, int32_t nBand, Curve& curve) {
        std::ranges::copy(GetHslPivots(eGroup, eCurve, nBand, 100).Draw(kHsvFull), curve.begin());
        // Level L of the -100 curve is thus found at kSide + L.
        std::ranges::copy(GetHslPivots(eGroup, eCurve, nBand, -100).Draw(kHsvFull), curve.begin() + kSide);
    }
};

// The slider of each band in the lower half of a word, that of the next band in the upper.
using SliderPairs = std::array<int32_t, kHueBands>;

SliderPairs PairsOf(std::span<const int32_t, kHueBands> nSliders) {
    SliderPairs pairs;
    // Without the & 65535, the sign bits of a negative lower slider would overwrite the upper one.
    // For 50 followed by -30 the word is -30 * 65536 + 50 = -1966030.
    for (int32_t i = 0; i < kHueBands; ++i) pairs[i] = (nSliders[i] & 65535) | nSliders[NextBand(i)] << 16;
    return pairs;
}

struct Entry {
    MaskView mask;
    HslActivity active;
    SliderPairs saturation, luminance;
    int32_t master;
    // Borrowed from the CHSVMaskData, which must outlive the mapping; null if the entry moves no
    // hue.
    const HueTable* hueTable;
};

struct Mapping {
    std::vector<Entry> entries;
    const HueBandTables& tables = HueBandTables::Get();
    const LimitCurves& limits = LimitCurves::Get();
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/colour/hue_bands.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/hsl_steps.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/hsl_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

// The data stays while the hues do, so it cannot tell which entries count.
HRESULT CMaskHSVColorControl::GenerateEffectData(const CHSVMaskSetting& setting, CHSVMaskData& data) const {
    DbgLog("[CHSVColorControl] GenerateEffectData start");
    data.hueTables.clear();
    for (const CHSVSetting& entry : setting.vecMaskSetting) {
        // An entry without a table still gets its null, or the later tables would belong to the
        // wrong entries.
        auto& table = data.hueTables.emplace_back();
        if (!IsWithin(ReachOf(entry.nHue), 1, kFarthestSlider)) continue;
        table = std::make_unique<HueTable>();
        GenerateHueTable(entry.nHue, *table);
    }
    DbgLog("[CHSVColorControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CMaskHSVColorControl::ApplyMaskHSVMapping(const PixelBuffer& in, const PixelBuffer& out,
                                                  std::span<const MaskView> masks,
                                                  std::span<const CHSVSetting> entries,
                                                  const CHSVMaskData& data) const {
    CHECK_HR(Needs16Bits(in));
    CHECK_HR(CheckMasks(masks, entries.size(), in));
    // Guards the index into hueTables below; that the hues are still the same is up to the caller.
    if (data.hueTables.size() != entries.size()) return E_INVALIDARG;
    Mapping mapping;
    for (size_t i = 0; i < entries.size(); ++i) {
        const CHSVSetting& entry = entries[i];
        // Comes before the product below, which a slider of INT32_MAX would overflow. It also
        // keeps each slider within the 16 bits that PairsOf has for it.
        if (!IsWithin(entry.Reach(), 1, kFarthestSlider)) continue;
        mapping.entries.push_back(
            {masks[i], GetHslActivity(entry), PairsOf(entry.nSaturation), PairsOf(entry.nLuminance),
             (entry.nMasterSaturation * kFullWeight + 50) / 100, data.hueTables[i].get()});
    }
    return ChangeStrips<INSTRUCTION_SETS(MapHslInMasks)>(in, out, mapping);
}

namespace {

struct CSetHSLColorMask final : MaskedEffectTask<CMaskHSVColorControl, CHSVMaskSetting, CHSVMaskData> {
    HRESULT Process(const Call& call) const override {
        // The sliders come from the setting of this call, as the data may stem from an earlier one
        // with equal hues.
        return engine().ApplyMaskHSVMapping(call.in, call.out, call.taskData.masks,
                                            call.setting.vecMaskSetting, *call.data);
    }
};

}  // namespace

TaskRows HslMaskTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetHSLColorMask>(TASK_HSL_COLOR_MASK, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
