/*
 * Tests HSL of the whole picture on known colours, on the points of its curves, and on noise
 * against a slow reference. Hsl can keep one CHSVData through several settings, so what an earlier
 * setting left behind would show up as a wrong pixel. NaiveHsl holds its curves as full tables and
 * works in the order luminance, saturation, master, with the hue replaced last. The final test
 * counts curve draws to show that a slider redraws no more than it must.
 */
#include "effects/colour/hsl.h"

#include <cmath>

#include "effects/colour/hsl_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

// The master saturation curves at -100, the same for dark and bright pixels. The second point is
// 97.92 * -100 + 11424.5 = 1632.5, cut to 1632.
const CurvePivots kLeastMaster{{0, 0}, {11424, 1632}, {16320, 3264}, {24480, 6528}, {32640, 19584}};

TEST(Hsl, Setting) {
    ExpectSettingWorks<CHSVSetting>({.nRead = 100});
}

struct Hsl {
    explicit Hsl(const CHSVSetting& setting) { Set(setting); }
    void Set(const CHSVSetting& setting) { EXPECT_EQ(S_OK, engine.GenerateEffectData(setting, *data)); }
    HRESULT operator()(const PixelBuffer& in, const PixelBuffer& out) const {
        return engine.ApplyHSVMapping(in, out, *data);
    }

    CHSVColorControl engine;
    // Shared, so a copy of this function object uses the same data.
    std::shared_ptr<CHSVData> data = std::make_shared<CHSVData>();
};

TEST(Hsl, MovesOneBandAndLeavesAnother) {
    const struct {
        int32_t (CHSVSetting::*sliders)[8];
        int32_t nValue;
        Rgb expected;
    } cases[] = {
        {&CHSVSetting::nHue, 50, {30001, 25001, 10001}},
        {&CHSVSetting::nSaturation, 50, {30001, 18255, 6511}},
        {&CHSVSetting::nSaturation, -50, {24066, 19096, 14127}},
        {&CHSVSetting::nLuminance, 50, {41668, 30446, 19225}},
    };
    for (const auto& c : cases) {
        // The slider of band 1 moves orange, while blue, which lies in other bands, must stay put
        // but for rounding.
        CHSVSetting setting;
        (setting.*c.sliders)[1] = c.nValue;
        const Hsl hsl(setting);
        EXPECT_TRUE(IsNear(c.expected, Mapped(kOrange, hsl)));
        EXPECT_TRUE(IsNear(kBlue, Mapped(kBlue, hsl), 6));
    }
    EXPECT_TRUE(IsNear({5495, 11139, 36000}, Mapped(kBlue, Hsl(AllBands(0, 0, 0, 60)))));
    EXPECT_TRUE(IsNear({5933, 16295, 26684}, Mapped(kBlue, Hsl(AllBands(-30, 40, -20, -25)))));
}

TEST(Hsl, CurvesAtTheEndsOfTheSliders) {
    const struct {
        HslGroup eGroup;
        HslCurve eCurve;
        int32_t nBand;
        CurvePivots up, down;
    } cases[] = {
        {HSL_SATURATION,
         HSL_SATURATION_CURVE,
         0,
         {{0, 0}, {9792, 24480}, {32640, 32640}},
         {{0, 0}, {32640, 0}}},
        {HSL_SATURATION,
         HSL_BRIGHT_SATURATION_CURVE,
         0,
         {{0, 0}, {11424, 19584}, {32640, 32640}},
         {{0, 0}, {32640, 0}}},
        {HSL_SATURATION, HSL_VALUE_CURVE, 0, {}, {{0, 0}, {19584, 9792}, {32640, 26112}}},
        {HSL_LUMINANCE,
         HSL_VALUE_CURVE,
         0,
         {{0, 0}, {1632, 2448}, {13056, 26112}, {32640, 32640}},
         {{0, 0}, {1632, 653}, {26112, 6528}, {32640, 32640}}},
        {HSL_LUMINANCE,
         HSL_SATURATION_CURVE,
         0,
         {{0, 0}, {26112, 6528}, {32640, 32640}},
         {{0, 0}, {9792, 22848}, {32640, 32640}}},
        {HSL_MASTER, HSL_VALUE_CURVE, 0, {}, {{0, 0}, {16320, 11424}, {32640, 32640}}},
        {HSL_MASTER,
         HSL_SATURATION_CURVE,
         1,
         {{0, 0}, {22195, 27091}, {24480, 29376}, {32640, 32640}},
         kLeastMaster},
        {HSL_MASTER, HSL_SATURATION_CURVE, 2, {{0, 0}, {9792, 24480}, {32640, 32640}}, kLeastMaster},
        {HSL_MASTER,
         HSL_SATURATION_CURVE,
         7,
         {{0, 0}, {14688, 16320}, {17952, 22848}, {32640, 32640}},
         kLeastMaster},
        {HSL_MASTER, HSL_BRIGHT_SATURATION_CURVE, 7, {{0, 0}, {11424, 19584}, {32640, 32640}}, kLeastMaster},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(c.up == GetHslPivots(c.eGroup, c.eCurve, c.nBand, 100)) << &c - cases;
        EXPECT_TRUE(c.down == GetHslPivots(c.eGroup, c.eCurve, c.nBand, -100)) << &c - cases;
    }
}

// One pixel at a time, from a table for each curve.
class NaiveHsl {
public:
    explicit NaiveHsl(const CHSVSetting& setting) {
        GenerateHueTable(setting.nHue, *m_hues);
        for (int32_t band = 0; band < 8; ++band) {
            const int32_t nSliders[] = {setting.nSaturation[band], setting.nLuminance[band],
                                        setting.nMasterSaturation};
            // Counts through three groups of three curves: 7 is the value curve of master. Curves
            // of a slider at 0 are drawn too and leave each level as it is.
            for (int32_t i = 0; i < 9; ++i) {
                m_curves[i / 3][i % 3][band] =
                    GetHslPivots(HslGroup(i / 3), HslCurve(i % 3), band, nSliders[i / 3]).Draw(32640);
            }
        }
    }

    Rgb operator()(const Rgb& rgb, int32_t, int32_t) const {
        auto [H, S, V] = Hsv(rgb);
        // Grey has no hue to choose a band by, so no slider changes it, not even luminance.
        if (S == 0) return Hsv(H, S, V).ToRgb();
        int32_t a, b, wa, wb;
        GetHueWeightINT(H, a, b, wa, wb);
        const auto both = [&](auto change) {
            return ((change(a) * wa + 512) >> 10) + ((change(b) * wb + 512) >> 10);
        };
        const auto along = [&](const auto& curves, int32_t level) {
            // Made signed before the subtraction, as a curve below the level would wrap around in
            // uint32_t.
            return both([&](int32_t band) { return int32_t(curves[band][level]) - level; });
        };
        const HueBandTables& tables = HueBandTables::Get();
        const auto& luminance = m_curves[HSL_LUMINANCE];
        // Both changes are taken from the old S and V; assigning one early would alter the weight
        // of the other.
        const int32_t dV =
            (along(luminance[HSL_VALUE_CURVE], V) * tables.m_nSaturationWeightTable[S] + 512) >> 10;
        const int32_t dS =
            (along(luminance[HSL_SATURATION_CURVE], S) * tables.m_nValueWeightTable[V] + 512) >> 10;
        S = std::clamp(S + dS, 0, 32640);
        V = std::clamp(V + dV, 0, 32640);
        for (const HslGroup group : {HSL_SATURATION, HSL_MASTER}) {
            // The names follow the order of HslCurve, in which value stands between the two
            // saturation curves.
            const auto& [dark, value, bright] = m_curves[group];
            int32_t d = both(
                [&](int32_t x) { return int32_t(dark[x][S] * (32640 - V) + bright[x][S] * V) / 32640 - S; });
            if (d < 0) {
                // Takes V in whole sixteenths: V = 16320 gives 8 and an exponent of 1.35. At full
                // V the exponent is 1 and the loss stays as drawn; at 0 it is 1.7, which spares
                // dark pixels.
                const float exponent = (1.0f - 0.0625f * (16 * V / 32640)) * 0.7f + 1.0f;
                d = -int32_t(S * std::pow((-d * 4096 / S) / 4096.0f, exponent) + 0.5f);
            }
            // V comes first because its change is scaled by S as it was before the gain or loss.
            V = std::clamp(V + S * along(value, V) / 32640, 0, 32640);
            S = std::clamp(S + d, 0, 32640);
        }
        return Hsv((*m_hues)[H], S, V).ToRgb();
    }

private:
    std::shared_ptr<HueTable> m_hues = std::make_shared<HueTable>();
    std::vector<uint32_t> m_curves[3][3][8];
};

TEST(Hsl, EqualsANaiveComputationWhateverTheDataHeldBefore) {
    // Starts with every step active; the settings after it switch steps off and on again, and the
    // last repeats the first of the list.
    Hsl hsl(AllBands(100, -100, 100, 100));
    for (const CHSVSetting& setting :
         {MixedSliders(1), AllBands(0, -100, 0, 0), MixedSliders(2), AllBands(-100, 0, 0, 35),
          AllBands(0, 0, 100, -100), MixedSliders(1)}) {
        hsl.Set(setting);
        ExpectMapsNoiseAs(hsl, NaiveHsl(setting));
    }
}

TEST(Hsl, ASliderDrawsOnlyItsOwnCurves) {
    CHSVSetting setting = AllBands(10, 20, 30, 40);
    Hsl hsl(setting);
    const auto drawsAfter = [&](int32_t& nSlider, int32_t nValue) {
        const auto count = [&data = *hsl.data] {
            return data.saturation.DrawCount() + data.luminance.DrawCount() + data.master.DrawCount();
        };
        const int32_t nBefore = count();
        nSlider = nValue;
        hsl.Set(setting);
        return count() - nBefore;
    };
    EXPECT_EQ(0, drawsAfter(setting.nHue[3], 11));
    // The curves for dark and for bright pixels; above 0 the value curve stays empty.
    EXPECT_EQ(2, drawsAfter(setting.nSaturation[3], 21));
    EXPECT_EQ(2, drawsAfter(setting.nLuminance[0], -5));
    // The dark curve of bands 0 and 1, that of band 7, that of the other five, and the bright one
    // they all share.
    EXPECT_EQ(4, drawsAfter(setting.nMasterSaturation, 41));
    // Below 0 the dark and bright curves are the same for all bands, which makes one draw, and the
    // value curve is the second.
    EXPECT_EQ(2, drawsAfter(setting.nMasterSaturation, -41));
}

}  // namespace
}  // namespace pixora
