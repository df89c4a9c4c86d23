/*
 * Tests HSL with masks: how its setting compares and is written back, a few known colours, and
 * noise pictures against a slow reference. HslIn wraps the engine as a function from one picture
 * to another; NaiveHslMask computes the same for a single pixel. The reference first adds up the
 * sliders of all entries, weighted by hue band and mask, then walks along the curves of +100 or
 * -100 in steps. It takes pivots and weight tables from the code under test, so it checks how they
 * are used, not their values.
 */
#include "effects/colour/hsl_mask.h"

#include <cmath>
#include <map>

#include "effects/colour/hsl_testing.h"
#include "effects/colour/masked_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(HslMask, Setting) {
    ExpectSettingWorks<CHSVMaskSetting>({.nRead = 100});
}

TEST(HslMask, EffectDataOfMasksDependsOnHuesOnly) {
    TrTaskInfo info;
    info.hslColorMaskSetting.nCount = 2;
    const auto setting = MakeSetting<CHSVMaskSetting>(info);
    info.hslColorMaskSetting.entries[1].nSaturation[7] = 1;
    EXPECT_TRUE(setting->IsEqualParam(MakeSetting<CHSVMaskSetting>(info).get()));
    info.hslColorMaskSetting.entries[1].nHue[7] = 1;
    EXPECT_FALSE(setting->IsEqualParam(MakeSetting<CHSVMaskSetting>(info).get()));
    // Entry 1 is no longer read, so only the count tells the two settings apart.
    info.hslColorMaskSetting.nCount = 1;
    EXPECT_FALSE(setting->IsEqualParam(MakeSetting<CHSVMaskSetting>(info).get()));
}

TEST(HslMask, WritesWholeEntriesOfMasks) {
    TrTaskInfo info;
    info.hslColorMaskSetting.nCount = 1;
    const auto setting = MakeSetting<CHSVMaskSetting>(info);
    info.hslColorMaskSetting.entries[0].byReserved[0] = 1;
    ASSERT_EQ(S_OK, setting->GetTrTaskInfo(info));
    EXPECT_EQ(0, info.hslColorMaskSetting.entries[0].byReserved[0]);
}

auto HslIn(const TestMasks& masks, const std::vector<CHSVSetting>& entries) {
    // Holds a reference to the masks, which must outlive the function, but a copy of the entries.
    return [&masks, entries](const PixelBuffer& in, const PixelBuffer& out) {
        const CMaskHSVColorControl engine;
        CHSVMaskSetting setting;
        setting.vecMaskSetting = entries;
        CHSVMaskData data;
        EXPECT_EQ(S_OK, engine.GenerateEffectData(setting, data));
        return engine.ApplyMaskHSVMapping(in, out, masks.views, entries, data);
    };
}

TEST(HslMask, KnownColours) {
    const TestMasks full = EvenMasks({255}), half = EvenMasks({128}), two = EvenMasks({255, 255});
    CHSVSetting stronger, lighter;
    stronger.nSaturation[1] = 50;
    lighter.nLuminance[1] = 100;
    EXPECT_TRUE(IsNear({30001, 18361, 6722}, Mapped(kOrange, HslIn(full, {stronger})), 4));
    // Half a mask moves the colour about half as far: green falls by 821 instead of 1639.
    EXPECT_TRUE(IsNear({30001, 19179, 8355}, Mapped(kOrange, HslIn(half, {stronger})), 4));
    // Two full masks with +100 add up to +200, which is two whole steps along the curve.
    EXPECT_TRUE(IsNear({60901, 59453, 58008}, Mapped(kOrange, HslIn(two, {lighter, lighter})), 4));
    EXPECT_TRUE(IsNear({6586, 17271, 27993}, Mapped(kBlue, HslIn(full, {AllBands(-30, 40, -20, -25)})), 4));
}

// One pixel at a time, with exact powers.
class NaiveHslMask {
public:
    NaiveHslMask(const TestMasks& masks, const std::vector<CHSVSetting>& entries)
        : m_masks(masks), m_entries(entries), m_hues(entries.size()) {
        // There is no range check here, so a test with an entry out of range must pass an empty
        // one instead.
        for (size_t i = 0; i < entries.size(); ++i) GenerateHueTable(entries[i].nHue, m_hues[i]);
    }

    Rgb operator()(const Rgb& rgb, int32_t x, int32_t y) {
        Hsv p(rgb);
        int32_t a, b, wa, wb;
        GetHueWeightINT(p.H, a, b, wa, wb);
        int64_t sums[3] = {}, hue = p.H;
        for (size_t i = 0; i < m_entries.size(); ++i) {
            const CHSVSetting& r = m_entries[i];
            const int64_t m = m_masks.masks[i].At(x, y), M = m_masks.views[i].nChannelBoundary;
            // Rounds the share of the mask. A slider of 50 at full band weight is (50 * 1024 + 50)
            // / 100 = 512, and a mask of 128 out of 255 leaves (512 * 128 + 128) / 255 = 257.
            const auto masked = [&](int64_t amount) { return (amount * m + (M + 1) / 2) / M; };
            sums[HSL_SATURATION] += masked((r.nSaturation[a] * wa + r.nSaturation[b] * wb + 50) / 100);
            sums[HSL_LUMINANCE] += masked((r.nLuminance[a] * wa + r.nLuminance[b] * wb + 50) / 100);
            sums[HSL_MASTER] += masked((r.nMasterSaturation * 1024 + 50) / 100);
            const int32_t to = m_hues[i][p.H];
            // Goes the short way round the circle: from 500 to 35500 the difference is 35000 -
            // 36000 = -1000. Each entry starts from the pixel's own hue, so the order of the
            // entries does not matter.
            hue += masked(to - p.H +
                          (p.H <= 3000 && to >= 33000   ? -36000
                           : p.H >= 33000 && to <= 3000 ? 36000
                                                        : 0));
        }
        for (const HslGroup group : {HSL_LUMINANCE, HSL_SATURATION, HSL_MASTER}) {
            // A sum of 2500 makes steps of 1024, 1024 and 452, each from the saturation and value
            // that the one before left.
            for (int64_t rest = std::abs(sums[group]); rest > 0; rest -= 1024) {
                Step(group, sums[group] < 0 ? -100 : 100, std::min<int64_t>(rest, 1024), p);
            }
        }
        return Hsv((hue % 36000 + 36000) % 36000, p.S, p.V).ToRgb();
    }

private:
    void Step(HslGroup group, int32_t nEnd, int32_t s, Hsv& p) {
        // A copy, so both changes below are worked out from the values before this step.
        const auto [H, S, V] = p;
        const auto curve = [&](HslCurve eCurve, int32_t band, int32_t level) -> int32_t {
            auto& table = m_curves[{group, eCurve, band, nEnd}];
            if (table.empty()) table = GetHslPivots(group, eCurve, band, nEnd).Draw(32640);
            return table[level];
        };
        const auto part = [](int32_t n, int32_t w) { return (n * w + 512) >> 10; };
        const auto way = [&](int32_t band) {
            // Weighs the curve for dark pixels against that for bright ones by V. The products add
            // up to at most 32640 * 32640, which fits int32_t.
            return (curve(HSL_SATURATION_CURVE, band, S) * (32640 - V) +
                    curve(HSL_BRIGHT_SATURATION_CURVE, band, S) * V) /
                       32640 -
                   S;
        };
        int32_t a, b, wa, wb, dS, dV = part(curve(HSL_VALUE_CURVE, 0, V) - V, s);
        GetHueWeightINT(H, a, b, wa, wb);
        if (group == HSL_LUMINANCE) {
            dS = part(part(curve(HSL_SATURATION_CURVE, 0, S) - S, s),
                      HueBandTables::Get().m_nValueWeightTable[V]);
            dV = part(dV, HueBandTables::Get().m_nSaturationWeightTable[S]);
        } else {
            // Only the master curves differ by band; for saturation the band weights are already
            // in s.
            dS =
                group == HSL_MASTER ? part(way(a), part(wa, s)) + part(way(b), part(wb, s)) : part(way(0), s);
            // Dark pixels lose less. With S = 20000, a loss of 10000 stays 10000 at full V, but at
            // V = 0 the exponent is 1.7 and the loss 6156. S is not 0 here, since the curves start
            // at (0, 0) and give no loss there.
            if (dS < 0) dS = -int32_t(std::pow(-1.0 * dS / S, 1 + (1 - V / 32640.0) * 0.7) * S + 0.5);
            dV = S * dV / 32640;
        }
        p.S = std::clamp(S + dS, 0, 32640);
        p.V = std::clamp(V + dV, 0, 32640);
    }

    const TestMasks& m_masks;
    std::vector<CHSVSetting> m_entries;
    std::vector<HueTable> m_hues;
    std::map<std::array<int32_t, 4>, std::vector<uint32_t>> m_curves;
};

TEST(HslMask, EqualsANaiveComputation) {
    const TestMasks masks = NoiseMasks({255, 4095, 65535});
    // Only a loss of saturation is not exact: one step of it is two of a sample, and later steps widen that.
    const std::vector<CHSVSetting> gains{AllBands(-1000, 300, -1000, 150), AllBands(700, 20, 1000, 0),
                                         AllBands(0, 0, 40, 0)};
    ExpectMapsNoiseAs(HslIn(masks, gains), NaiveHslMask(masks, gains));
    const std::vector<CHSVSetting> loss{AllBands(0, -60, 0, 0), AllBands(0, -40, 0, 0), {}};
    ExpectMapsNoiseAs(HslIn(masks, loss), NaiveHslMask(masks, loss), 3);
    const std::vector<CHSVSetting> mixed{MixedSliders(1), MixedSliders(2), MixedSliders(3)};
    ExpectMapsNoiseAs(HslIn(masks, mixed), NaiveHslMask(masks, mixed), 10);
}

TEST(HslMask, AnEntryFarOutOfRangeCountsAsNothing) {
    const TestMasks masks = NoiseMasks({255, 4095});
    const CHSVSetting good = AllBands(20, 30, -40, 10);
    for (const CHSVSetting& bad :
         {AllBands(50, 1001, 0, 0), AllBands(INT32_MAX, 5, 5, 5), AllBands(5, 5, 5, INT32_MIN)}) {
        // The bad entry comes first, so leaving it out must not give its mask to the good one.
        ExpectMapsNoiseAs(HslIn(masks, {bad, good}), NaiveHslMask(masks, {{}, good}));
    }
}

}  // namespace
}  // namespace pixora
