/*
 * Checks the masked saturation against a plain computation on noise, pixel by pixel. That
 * computation sums the masks' shares to one percentage, scales the saturation with it in HSV and
 * goes back to RGB.
 */
#include "effects/light/saturation_mask.h"

#include "effects/colour/masked_testing.h"
#include "pixel/hsv.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(SaturationMask, Setting) {
    ExpectSettingWorks<CMaskSaturationSettingArray>({.nRead = 20, .nCompared = 4});
}

TEST(SaturationMask, ScalesByTheSumOfTheShares) {
    const TestMasks masks = NoiseMasks({255, 4095, 4096, 255});
    CMaskSaturationSettingArray setting;
    setting.vecMaskSetting = {{80}, {-80}, {-100}, {100}};
    const auto naive = [&](const Rgb& colour, int32_t x, int32_t y) {
        int32_t percent = 0;
        for (size_t i = 0; i < masks.masks.size(); ++i) {
            const double share = double(masks.masks[i].At(x, y)) / masks.views[i].nChannelBoundary;
            // Each share is rounded before it is added, with halves going up: 2.5 becomes 3, -2.5
            // becomes -2.
            percent += int32_t(std::floor(setting.vecMaskSetting[i].nSaturation * share + 0.5));
        }
        const Hsv hsv(colour);
        // Full shares of -80 and -100 alone sum to -180; the floor at -100 stops the saturation at
        // 0.
        const int32_t change = std::lround(hsv.S * std::max(percent, -100) / 100.0);
        return Hsv(hsv.H, std::min(hsv.S + change, kHsvFull), hsv.V).ToRgb();
    };
    ExpectMapsNoiseAs(
        [&](auto in, auto out) {
            return CMaskSaturationAdjuster().AdjustMaskSaturation(in, out, masks.views, setting);
        },
        naive);
}

}  // namespace
}  // namespace pixora
