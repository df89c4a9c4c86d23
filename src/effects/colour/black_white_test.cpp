/*
 * Checks the grey mapping against fixed colours and against a slow computation written out pixel
 * by pixel. The helper BlackWhite prepares the effect data once and returns a function that maps a
 * buffer, which the tests hand to the shared colour and noise checks. Both the plain and the
 * masked call go through it.
 */
#include "effects/colour/black_white.h"

#include "effects/colour/masked_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(BlackWhite, Setting) {
    ExpectSettingWorks<CBWSetting>({.nRead = 32});
    ExpectSettingWorks<CMaskBWSetting>({.nRead = 32});
}

// The returned function shares ownership of the data but keeps only the pointer to the masks, so
// these must outlive it.
auto BlackWhite(const std::array<int32_t, 8>& nLevels, const TestMasks* pMasks = nullptr) {
    const auto data = std::make_shared<CBWData>();
    CBWSetting setting;
    // What the data held before must not show.
    std::ranges::fill(setting.nLevels, 33);
    EXPECT_EQ(S_OK, CBWControl().GenerateEffectData(setting, *data));
    std::ranges::copy(nLevels, setting.nLevels);
    EXPECT_EQ(S_OK, CBWControl().GenerateEffectData(setting, *data));
    return [=](const PixelBuffer& in, const PixelBuffer& out) {
        return pMasks ? CBWControl().ApplyBWMapping(in, out, *data, pMasks->views[0])
                      : CBWControl().ApplyBWMapping(in, out, *data);
    };
}

TEST(BlackWhite, KnownColours) {
    const TestMasks half = EvenMasks({128});
    EXPECT_EQ(Grey(22880), Mapped(kOrange, BlackWhite({})));
    EXPECT_TRUE(IsNear(Grey(36187), Mapped(kOrange, BlackWhite({0, 40}))));
    // The mask takes about half of the grey 36187 and leaves the rest to the orange, so the
    // channels still differ.
    EXPECT_TRUE(IsNear({33106, 28125, 23145}, Mapped(kOrange, BlackWhite({0, 40}, &half))));
    EXPECT_TRUE(IsNear(Grey(2815), Mapped(kBlue, BlackWhite({0, 0, 0, 0, 0, -50}))));
}

TEST(BlackWhite, EightBitsGetTheirLuminanceAlone) {
    const auto in8Bits = [apply = BlackWhite({0, 100})](PixelBuffer in, const PixelBuffer& out) {
        // The buffer is a copy, so the caller keeps its own boundary. 255 is what ApplyBWMapping
        // takes as the sign of 8-bit samples.
        in.nChannelBoundary = 255;
        return apply(in, out);
    };
    // The weights add up to 32768, so the shift by 15 keeps white white. Here the sum is 5611200,
    // which gives 171, and the level of 100 has no say.
    EXPECT_EQ(Grey((6969 * 240 + 23434 * 160 + 2365 * 80) >> 15), Mapped({240, 160, 80}, in8Bits));
}

TEST(BlackWhite, EqualsANaiveComputation) {
    const TestMasks masks = NoiseMasks({4095});
    // The first set takes the path without curves. The second mixes signs, a zero and levels
    // beyond 100 that clip.
    for (const auto& nLevels : {std::array<int32_t, 8>{}, {100, -100, 30, 0, -45, 250, -300, 7}}) {
        std::vector<uint32_t> curves[8];
        for (int32_t i = 0; i < 8; ++i) {
            const double v = nLevels[i] / 100.0;
            curves[i] = (v >= 0 ? CurvePivots{{0, 0},
                                              {6554, 16383.75 * v + 6554},
                                              {26214, 19660.5 * v + 26214.5},
                                              {65535, 65535}}
                                : CurvePivots{{0, 0},
                                              {19661, 16383.75 * v + 19661},
                                              {45875, 26214 * v + 45875},
                                              {65535, 65535}})
                            .Draw(65535);
        }
        const auto naive = [&](const Rgb& rgb, int32_t, int32_t) {
            const int32_t grey = (9438 * rgb[0] + 23327 * rgb[1] + 3 * rgb[2]) >> 15;
            const auto [H, S, V] = Hsv(rgb);
            // Without saturation there is no hue to choose a band by, so the levels do not apply.
            if (S == 0) return Grey(grey);
            int32_t a, b, wa, wb;
            GetHueWeightINT(H, a, b, wa, wb);
            // The hue lies between two bands, and each adds its change by its weight out of 1024.
            // The shares are rounded one by one: a change of 100 at weight 512 gives 50.
            const int32_t D = (((int32_t(curves[a][grey]) - grey) * wa + 512) >> 10) +
                              (((int32_t(curves[b][grey]) - grey) * wb + 512) >> 10);
            const HueBandTables& tables = HueBandTables::Get();
            // Hues up to 5499 of 36000 take the skin table, the others the general one.
            const int32_t W =
                (H <= 5499 ? tables.m_nBWSkinSaturationWeightTable : tables.m_nBWSaturationWeightTable)[S];
            // 512 >> 9 is 1, so a coloured pixel gains 1 even when D is 0.
            return Grey(std::clamp(grey + ((W * D + 512) >> 9), 0, 65535));
        };
        ExpectMapsNoiseAs(BlackWhite(nLevels), naive);
        ExpectMapsNoiseAs(BlackWhite(nLevels, &masks), [&](Rgb rgb, int32_t x, int32_t y) {
            const double m = masks.masks[0].At(x, y) / 4095.0, grey = naive(rgb, x, y)[0];
            for (int32_t& channel : rgb) channel = int32_t(grey * m + 0.5 + channel * (1 - m));
            return rgb;
        });
    }
}

}  // namespace
}  // namespace pixora
