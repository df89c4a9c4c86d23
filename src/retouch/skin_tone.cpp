/*
 * Turns the skin colours measured by the analysis into tables by percent of lightness, and applies
 * them to the masked pixels. Generate takes the mask from the linked analysis and has
 * GenerateTableInfo draw curves through the mean colours of the bands, once as found and once as
 * wanted; their difference moves a and b, while L gets a target. Process only reads that data, so
 * Generate has to come first. If the mask is to be shown, no tables are made and another kernel
 * runs.
 */
#include "retouch/skin_tone.h"

#include <cmath>

#include "pixel/lab_luv.h"
#include "runtime/saturate.h"
#include "strategies/curve.h"
#include "tasks/effect_task.h"
#include "tasks/masked_strips.h"

#define PIXORA_INL "retouch/skin_tone.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

using Pivots = std::array<int32_t, kSkinBands>;  // percent, one for each band
using Table = std::array<uint32_t, 101>;         // percent, by percent of lightness

int32_t Whole(double value) {
    return SaturatingCast<int32_t>(value);
}

// A colour in percent.
struct Midtone {
    // Dividing by 65536 keeps an L of 65535 just below 100, so that PivotsAsWanted arrives at band
    // 9 and not at 10.
    explicit Midtone(const LabColour& colour)
        : L(colour.L * 100 / 65536.0f), a(kPercentOfA.Of(colour.a)), b(kPercentOfB.Of(colour.b)) {}

    float L, a, b;
};

LabColour LabOf(const uint16_t* RGB) {
    int32_t LAB[3] = {};
    g_LABColorContext.RGBToLAB(RGB, LAB);
    return {LAB[0], LAB[1], LAB[2]};
}

struct ChromaPivots {
    Pivots a, b;
};

// The fraction is dropped just as in PivotsAsWanted, so without whitening a band of weight 0 has
// the same pivot in both and does not move.
ChromaPivots PivotsAsFound(const CSkinToneInfoData& skin) {
    ChromaPivots pivots;
    std::ranges::transform(skin.meanA, pivots.a.begin(), Whole);
    std::ranges::transform(skin.meanB, pivots.b.begin(), Whole);
    return pivots;
}

// The dropper's band gets the wanted colour and the sliders in full, the bands towards black and white less
// and less.
ChromaPivots PivotsAsWanted(const CSkinToneSetting& setting, const CSkinToneInfoData& skin,
                            const Midtone& from, const Midtone& to) {
    const int32_t own = Whole(from.L / 10);
    // Warmth acts more strongly towards cold: -50 takes 20 off b, while 50 adds 5.
    const float warmth = setting.fWarmth / (setting.fWarmth < 0 ? 2.5f : 10), tint = setting.fTint / 5;
    const float paler = std::abs(setting.fWhiten / 5) * std::sqrt(from.L / 100);
    ChromaPivots pivots;
    for (int32_t i = 0; i < kSkinBands; ++i) {
        // i < own implies that own is at least 1, so the first quotient can't divide by 0. With
        // own = 4 the weights are 0, 0.25, 0.5, 0.75 and 1, then fall in sixths to 1/6 in band 9.
        const float weight = i < own ? float(i) / own : 1 - float(i - own) / (kSkinBands - own);
        const auto pivot = [&](float mean, float wanted, float slider) {
            return Whole(Whole(mean + (wanted - mean) * weight) + weight * slider);
        };
        int32_t& a = pivots.a[i] = pivot(skin.meanA[i], to.a, tint);
        int32_t& b = pivots.b[i] = pivot(skin.meanB[i], to.b, warmth);
        if (setting.fWhiten == 0) continue;
        // Either sign of whiten lowers a, and b shrinks in the same ratio. With a = 20, b = 30,
        // weight 1 and paler = 8, a becomes 12 and b 30 * 0.6 = 18. b is set first, as it needs
        // the old a, and the test for 0 avoids dividing by it.
        const float newA = std::max(a - weight * paler, 0.0f);
        b = Whole(b * (a == 0 ? 0 : newA / a) + 0.5);
        a = Whole(newA + 0.5);
    }
    return pivots;
}

HRESULT DrawChroma(const Pivots& pivots, Table& table) {
    constexpr Pivots kBandStarts{0, 10, 20, 30, 40, 50, 60, 70, 80, 90};
    CCubicSplineStrategy curve;
    CHECK_HR(curve.SetPivots(kBandStarts.data(), pivots.data(), kSkinBands, 100));
    return curve.GenerateMappingTable(table.data(), 100);
}

// How far the curve through the wanted pivots lies from that through the found ones.
HRESULT DrawMove(const Pivots& found, const Pivots& wanted, float fPercent, std::array<int32_t, 101>& move) {
    Table from, to;
    CHECK_HR(DrawChroma(found, from));
    CHECK_HR(DrawChroma(wanted, to));
    // Both ends are rounded before the subtraction, so equal curves give a move of exactly 0. For
    // a, going from 10 to 12 percent is 11421 - 9518 = 1903.
    for (size_t i = 0; i < move.size(); ++i)
        move[i] = Whole(to[i] * fPercent + 0.5) - Whole(from[i] * fPercent + 0.5);
    return S_OK;
}

// Takes the dropper's lightness to the wanted one. A negative whiten lowers the top, but not below that: a
// curve that falls would have poles.
HRESULT DrawLightness(float from, float to, float fWhiten, std::array<int32_t, 101>& target) {
    // At least 1 keeps the middle pivot apart from the one at 0 and the divisor of the first slope
    // above 0.
    from = std::max(from, 1.0f);
    to = std::max(to, 1.0f);
    // A lightness of 50 wanted at 60 gives the points (0, 0), (50, 60) and (100, 100) with slopes
    // of 0.83, 1 and 0.8. A whiten of -50 lowers the last point to 90.
    const int32_t x[] = {0, Whole(from + 0.5), 100}, middle = Whole(to + 0.5);
    const int32_t y[] = {0, middle, std::clamp(Whole(100 + fWhiten / 5), middle, 100)};
    const double slopes[] = {std::min(from, to) / std::max(from, to), 1,
                             (100.0 - middle) / std::max(100 - x[1], 1)};
    CC1SplineStrategy curve;
    Table table;
    CHECK_HR(curve.SetPivotsWithSlope(x, y, slopes, 3, 100));
    CHECK_HR(curve.GenerateMappingTable(table.data(), 100));
    std::ranges::transform(table, target.begin(),
                           [](uint32_t percent) { return Whole(percent * 655.35f + 0.5); });
    return S_OK;
}

// The share of the moved colour at an amount of 100. Skin that gets lighter takes less.
float StrengthOf(int32_t nDropperL, int32_t nWantedL) {
    if (nWantedL <= nDropperL) return 0.75f;
    // This test for a ratio of 1.2 also catches a dropper of 0, by which the last line would
    // divide. In between the share falls in a straight line: 40000 to 44000 is a ratio of 1.1 and
    // gives 0.575.
    if (5 * nWantedL >= 6 * nDropperL) return 0.4f;
    return static_cast<float>(0.75 - (static_cast<float>(nWantedL) / nDropperL - 1) / 0.2 * 0.35);
}

}  // namespace

HRESULT CMaskSkinToneAdjuster::GenerateTableInfo(const CSkinToneSetting& setting,
                                                 const CSkinToneInfoData& skin, CSkinToneData& data) const {
    DbgLog("CMaskSkinToneAdjuster::GenerateTableInfo Start");
    if (std::ranges::max(setting.DstColor) == 0) return E_FAIL;
    const LabColour wantedColour = LabOf(setting.DstColor);
    const Midtone from(skin.dropper), to(setting.fAmount > 0 ? wantedColour : skin.dropper);
    DbgLog("Original and Perfered Color: Midtone(%f, %f, %f)-> (%f, %f, %f)", from.L, from.a, from.b, to.L,
           to.a, to.b);

    const ChromaPivots found = PivotsAsFound(skin), wanted = PivotsAsWanted(setting, skin, from, to);
    CHECK_HR(DrawMove(found.a, wanted.a, kPercentOfA.fPositive, data.moveA));
    CHECK_HR(DrawMove(found.b, wanted.b, kPercentOfB.fPositive, data.moveB));
    CHECK_HR(DrawLightness(from.L, to.L, setting.fWhiten, data.targetL));

    // The two weights add up to 1: an amount of 50 with a strength of 0.75 moves 0.375 and keeps
    // 0.625.
    const float amount = setting.fAmount / 100, strength = StrengthOf(skin.dropper.L, wantedColour.L);
    data.fMoved = amount * strength;
    data.fKept = (1 - amount) + amount * (1 - strength);
    DbgLog("CMaskSkinToneAdjuster::GenerateTableInfo End");
    return S_OK;
}

HRESULT CMaskSkinToneAdjuster::SkinToneLAB(const PixelBuffer& input, const PixelBuffer& output,
                                           ConstMaskPlane mask, const BlockPlace& place,
                                           const CSkinToneData& data) const {
    DbgLog("CMaskSkinToneAdjuster::SkinToneLAB");
    CHECK_PTR(mask.first);
    return ChangeStrips<INSTRUCTION_SETS(MoveSkinColours)>(input, output, mask, place, data);
}

HRESULT CMaskSkinToneAdjuster::ShowMask(const PixelBuffer& input, const PixelBuffer& output,
                                        ConstMaskPlane mask, const BlockPlace& place) const {
    DbgLog("CMaskSkinToneAdjuster::ShowMask");
    CHECK_PTR(mask.first);
    return ChangeStrips<INSTRUCTION_SETS(ShowSkin)>(input, output, mask, place);
}

namespace {

class CSetSkinTone final : public EffectTask<CMaskSkinToneAdjuster, CSkinToneSetting, CSkinToneData> {
    HRESULT Generate(const GenerateCall& call, CSkinToneData& data) const override {
        const auto* pCSkinToneInfoData = static_cast<const CSkinToneInfoData*>(call.linked);
        CHECK_PTR(pCSkinToneInfoData);
        // The mask is taken before the early return, since ShowMask needs it as well.
        CHECK_HR(
            data.Take(pCSkinToneInfoData->mask.View(), LinkedRecord(call.setting).nRevision, call.source));
        if (call.setting.nShowMask) return S_OK;
        return engine().GenerateTableInfo(call.setting, *pCSkinToneInfoData, data);
    }

    HRESULT Process(const Call& call) const override {
        CHECK_HR(NeedsWorkingSpace(call.in));
        const ConstMaskPlane mask = call.data->mask.View();
        if (call.setting.nShowMask) return engine().ShowMask(call.in, call.out, mask, PlaceOf(call.source));
        return engine().SkinToneLAB(call.in, call.out, mask, PlaceOf(call.source), *call.data);
    }
};

}  // namespace

TaskRows SkinToneTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetSkinTone>(TASK_SKIN_TONE, EFFECT_VERSION_3, TaskDevice::Cpu, TASK_SKIN_TONE_INFO)};
    return kRows;
}

}  // namespace pixora
