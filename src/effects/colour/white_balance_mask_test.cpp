/*
 * Compares the masked white balance with plain formulas worked out pixel by pixel, once in the
 * working space and once in sRGB. The matrices come from the engines themselves, so these tests
 * cover the mixing through masks and not the matrices.
 */
#include "effects/colour/white_balance_mask.h"

#include "effects/colour/masked_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(WhiteBalanceMask, Setting) {
    ExpectSettingWorks<CMaskWBSettingArray>({.nRead = 32, .nCompared = 16});
    ExpectSettingWorks<CMaskWBSettingArray4>({.nRead = 32, .nCompared = 16});
}

TEST(WhiteBalanceMask, AddsUpWhatEachMatrixWouldChange) {
    const TestMasks masks = NoiseMasks({4095, 255});
    CMaskWBSettingArray4 setting;
    setting.vecMaskSetting = {{{5000, 0, 20000, 80}}, {{6000, 10, 2800, -40}}};
    double matrices[2][9];
    for (const size_t i : {0, 1}) {
        CWhiteBalanceSetting lights;
        setting.Parameters(lights) = setting.Parameters(setting.vecMaskSetting[i]);
        ASSERT_EQ(S_OK, CColorTemperature4().m_fnGetRGBTransform(lights, matrices[i]));
    }
    const auto naive = [&](const Rgb& colour, int32_t x, int32_t y) {
        Rgb result = colour;
        for (int c = 0; c < 3; ++c) {
            for (const size_t i : {0, 1}) {
                // Each matrix works on the source colour, never on the sum so far, so the order of
                // the masks does not matter.
                const double* row = matrices[i] + 3 * c;
                const double value = row[0] * colour[0] + row[1] * colour[1] + row[2] * colour[2] + 0.5;
                // The matrix result is limited to 16 bits before the difference is taken, but the
                // sum only after the last mask. With full shares, 60000 raised past the end counts
                // as +5535, and a second change of -10000 then gives 55535.
                result[c] +=
                    NaiveShare(std::clamp(int32_t(value), 0, 65535) - colour[c], masks.masks[i], x, y);
            }
            result[c] = std::clamp(result[c], 0, 65535);
        }
        return result;
    };
    const CMaskWhiteBalanceAdjuster4 engine;
    ExpectMapsNoiseAs(
        [&](auto in, auto out) { return engine.AdjustMaskWhiteBalance(in, out, masks.views, setting); },
        naive);
}

TEST(WhiteBalanceMask, InSRGBLightPixelsChangeLess) {
    const TestMasks masks = EvenMasks({200});
    CMaskWBSettingArray setting;
    setting.vecMaskSetting = {{{.nTemperature = 9000, .nTint = 30}}};
    CWhiteBalanceSetting lights;
    setting.Parameters(lights) = setting.Parameters(setting.vecMaskSetting[0]);
    double m[9];
    ASSERT_EQ(S_OK, CColorTemperature().m_fnDumpTransform(lights, m));
    for (const Rgb& colour : {Rgb{180, 120, 60}, Rgb{30, 90, 250}, Grey(240), Grey(255)}) {
        const auto linear = [&](int c) { return std::pow(colour[c] / 255.0, 2.22); };
        // The weights add up to 1, so white has Y = 1 and the factor 1 - Y below leaves it as it
        // is. A grey of 240 has about 0.87 and keeps some 13 percent of its change.
        const double Y = 0.2126 * linear(0) + 0.7152 * linear(1) + 0.0722 * linear(2);
        Rgb expected;
        for (int c = 0; c < 3; ++c) {
            const double change =
                m[3 * c] * linear(0) + m[3 * c + 1] * linear(1) + m[3 * c + 2] * linear(2) - linear(c);
            const double value = std::clamp(linear(c) + change * 200 / 255 * (1 - Y), 0.0, 1.0);
            expected[c] = std::lround(255 * std::pow(value, 1 / 2.22));
        }
        const Rgb result = Mapped(colour, [&](PixelBuffer in, auto) {
            in.eColorSpace = SRGB_SPACE;
            // Samples stay 16 bits wide but use only 0..255, which also picks the size of the
            // gamma tables.
            in.nChannelBoundary = 255;
            return CMaskWhiteBalanceAdjuster().AdjustMaskWhiteBalance(in, in, masks.views, setting);
        });
        // One level of tolerance, as the engine rounds through its tables while the formula rounds
        // once.
        EXPECT_TRUE(IsNear(expected, result, 1));
    }
}

}  // namespace
}  // namespace pixora
