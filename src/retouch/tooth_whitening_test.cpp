/*
 * Compares the whitening on noise with a plain model in floating point. For each colour the model
 * first changes the saturation, then takes the luminance of that paler colour, fades the
 * brightness share by it and applies the brightness curve. The order matters, as the threshold is
 * held against the pale colour and not the input.
 */
#include "retouch/tooth_whitening.h"

#include "effects/colour/masked_testing.h"
#include "effects/tone/shift_curves_testing.h"
#include "pixel/hsv.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(ToothWhitening, Setting) {
    ExpectSettingWorks<CMaskToothSetting>({.nRead = 8});
}

TEST(ToothWhitening, FadesInAboveTheThresholdAndOutNearWhite) {
    const NaiveShift brightness(&CBrightnessAdjuster::SetBrightnessMask, 100, 300);
    const TestMasks masks = NoiseMasks({4096});
    // The expected shares and the ramp factor k are written out, not computed, so a wrong
    // derivation shows. INT32_MAX lies above every luminance, so nothing is brightened there.
    const struct {
        int32_t nAmount, nThreshold, nSaturation, nBrightness;
        double k;
    } cases[] = {{51, 20000, -26, 51, 0.2},    {0, 0, 0, 20, 0.2},        {90, 30000, -45, 90, 0.08},
                 {100, 25000, -50, 100, 0},    {255, 9000, -128, 255, 0}, {-255, 40000, 128, -255, 0.2},
                 {50, INT32_MAX, -25, 50, 0.2}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.nAmount);
        CMaskToothSetting setting;
        setting.nAmount = one.nAmount;
        setting.nThreshold = one.nThreshold;
        const auto naive = [&](const Rgb& colour, int32_t x, int32_t y) {
            const Hsv hsv(colour);
            // Halves go up: -25 under a half mask is -12.5 and becomes -12.
            const double percent = std::floor(one.nSaturation * masks.masks[0].At(x, y) / 4096.0 + 0.5);
            const int32_t S = hsv.S + std::lround(hsv.S * percent / 100);
            const Rgb pale = Hsv(hsv.H, std::clamp(S, 0, kHsvFull), hsv.V).ToRgb();

            double a = NaiveShare(one.nBrightness * 2048, masks.masks[0], x, y);
            const double Y = 0.3 * pale[0] + 0.59 * pale[1] + 0.11 * pale[2], T = one.nThreshold;
            const double ramp = one.k * (65535 - T);
            // Only brightening obeys the threshold; a negative share darkens at any luminance.
            if (a > 0 && T > Y) a = 0;
            // With a ramp of 4000, a luminance 1000 above the threshold or 1000 below white gets a
            // quarter of the share.
            if (a > 0 && ramp > 0)
                a *= std::clamp(std::min(Y == T ? ramp : Y - T, 65535 - Y) / ramp, 0.0, 1.0);
            return WithHueOf(pale, brightness(pale, int32_t(a > 0 ? a + 0.5 : a)));
        };
        ExpectMapsNoiseAs(
            [&](auto in, auto out) {
                return CMaskWhitenToothAdjuster().AdjustMaskWhitenTooth(in, out, masks.views, setting);
            },
            naive, 1);
    }
}

}  // namespace
}  // namespace pixora
