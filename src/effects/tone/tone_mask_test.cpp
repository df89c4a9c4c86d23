/*
 * Compares the masked sliders in the working space with a slow reference that computes each pixel
 * by itself. Both see the same noise and the same four masks, and may differ by 1.
 */
#include "effects/tone/tone_mask.h"

#include "effects/colour/masked_testing.h"
#include "effects/tone/shift_curves_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(ToneMask, Setting) {
    ExpectSettingWorks<CMaskToneSettingArray>({.nRead = 8});
}

TEST(ToneMask, SumsTheMasksThenShiftsAndKeepsTheHue) {
    const NaiveShift brightness(&CBrightnessAdjuster::SetBrightnessMask, 100, 300);
    const NaiveShift contrast(&CContrastAdjuster::SetContrastMask, 100, 300);
    const TestMasks masks = NoiseMasks({255, 4095, 4096, 4095});
    // The second round negates all amounts, which also tests how negative shares are rounded.
    for (const int32_t sign : {1, -1}) {
        CMaskToneSettingArray setting;
        // At full share the brightness amounts add up to 367 and the contrast amounts to -165,
        // both beyond what a single slider allows.
        for (const auto& [b, c] : {std::pair(100, -100), {90, 35}, {77, -100}, {100, 0}}) {
            CToneSetting& entry = setting.vecMaskSetting.emplace_back();
            entry.nBrightness = sign * b;
            entry.nContrast = sign * c;
        }
        const auto naive = [&](const Rgb& colour, int32_t x, int32_t y) {
            int32_t brighter = 0, steeper = 0;
            for (size_t i = 0; i < masks.masks.size(); ++i) {
                // Each share is rounded before it is added. Rounding only the sum could give
                // another result.
                brighter += NaiveShare(setting.vecMaskSetting[i].nBrightness * 2048, masks.masks[i], x, y);
                steeper += NaiveShare(setting.vecMaskSetting[i].nContrast * 2048, masks.masks[i], x, y);
            }
            // Contrast works on the brightened colour, and the hue is taken from the source colour
            // at the end.
            return WithHueOf(colour, contrast(brightness(colour, brighter), steeper));
        };
        ExpectMapsNoiseAs(
            [&](auto in, auto out) {
                return CMaskToneAdjuster().AdjustMaskTone(in, out, masks.views, setting);
            },
            naive, 1);
    }
}

}  // namespace
}  // namespace pixora
