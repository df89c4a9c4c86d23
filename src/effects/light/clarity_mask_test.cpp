/*
 * Checks masked clarity against a slow reference that computes each pixel alone from a plain box
 * mean. The reference follows the integer steps one by one, since their order decides the
 * rounding.
 */
#include "effects/light/clarity_mask.h"

#include "effects/colour/masked_testing.h"
#include "effects/light/clarity_weights.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(ClarityMask, Setting) {
    ExpectSettingWorks<CMaskClaritySettingArray>({.nRead = 20, .nCompared = 4});
}

TEST(ClarityMask, BoxesEqualTheBlurOfTheWholePicture) {
    constexpr int32_t kRadius = 5;
    const TestMasks masks = IslandMasks({4095, 255, 4096});
    CMaskClaritySettingArray setting;
    setting.vecMaskSetting = {{100}, {-70}, {85}};
    auto source = NoisePicture();
    const ClarityWeights weights(BufferOf(source.View()));
    const auto naive = [&](Rgb colour, int32_t x, int32_t y) {
        int32_t sum = 0;
        for (size_t i = 0; i < masks.masks.size(); ++i) {
            const double amount = setting.vecMaskSetting[i].nClarity;
            // Each mask's share is rounded before the sum, halves away from zero, so rounding the
            // total instead could differ by a percent.
            sum += std::lround(amount * masks.masks[i].At(x, y) / masks.views[i].nChannelBoundary);
        }
        // What exceeds 100 percent counts twice: shares of 100 and 20 make 120, which becomes 140.
        const int32_t percent = sum > 100 ? 2 * sum - 100 : sum;
        for (int c = 0; c < 3; ++c) {
            // The picture stores blue first while colour has red first, hence 2 - c.
            const int32_t blurred =
                NaiveBoxMean(x, y, kRadius, [&](int32_t u, int32_t v) { return source.At(u, v, 2 - c); });
            const int32_t detail = (colour[c] - blurred) * std::lround(255 * weights(colour[c])) / 255;
            // The halving is the gain of 0.5 at full clarity: 140 percent of a detail of 10000
            // moves the sample by 7000.
            colour[c] = std::clamp(colour[c] + percent * detail / 100 / 2, 0, 65535);
        }
        return colour;
    };
    const auto apply = [&](auto in, auto out) {
        // A picture size of 64 * 5 = 320 makes GetNeighborSize answer kRadius.
        return CMaskClarityAdjuster().AdjustMaskClarity_Fast(CopiedBlock(in, out, 64 * kRadius), masks.views,
                                                             setting);
    };
    ExpectMapsNoiseAs(apply, naive);
}

}  // namespace
}  // namespace pixora
