/*
 * Checks the setting, the margin and the pixels of skin smoothing, the last against a slow model
 * that blurs the whole picture and works out each pixel by itself.
 */
#include "retouch/skin_smoothing.h"

#include "effects/colour/masked_testing.h"
#include "strategies/gaussian_blur.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(SkinSmoothing, Setting) {
    ExpectSettingWorks<CSkinSmoothSetting>({.nRead = 8});
}

TEST(SkinSmoothing, TheMarginHoldsAllThreeBlurs) {
    CSkinSmoothSetting setting;
    setting.nAmount = 50;
    // For a side of 768 the large radius is 0.8 * 24 = 19.2; in a picture one pixel high all
    // windows have to shrink to 0.
    for (const auto& [side, level, margin] :
         {std::tuple(3000, 100, 75 + 12 + 5), {768, 0, 19 + 1 + 5}, {1, 0, 0}}) {
        setting.nLevel = level;
        EXPECT_EQ(margin, CMaskSkinSmoothAdjuster::GetNeighborSize(4000, side, setting));
    }
}

TEST(SkinSmoothing, BoxesEqualTheBlursOfTheWholePicture) {
    // A picture of 384 pixels a side has these radii at the highest level.
    constexpr float kSmall = 2, kLarge = 9.6f;
    CSkinSmoothSetting setting;
    setting.nAmount = 50;
    setting.nLevel = 100;
    const auto power = [](int32_t level, double exponent) {
        return uint32_t(std::pow(level / 65535.0, exponent) * 65535 + 0.5);
    };
    auto source = NoisePicture();
    std::vector<GuardedPlane<uint16_t>> fine(3, GuardedPlane<uint16_t>(kNoiseWidth, kNoiseHeight, 1)),
        coarse = fine;
    for (int c = 0; c < 3; ++c) {
        for (int32_t i = 0; i < kNoiseWidth * kNoiseHeight; ++i) {
            const int32_t x = i % kNoiseWidth, y = i / kNoiseWidth;
            // The picture stores its colours in reverse, so sample 2 - c is channel c. coarse
            // holds the encoded channel first and the large blur later.
            coarse[c].At(x, y) = power(source.At(x, y, 2 - c), 5 / 9.0);
        }
        ASSERT_EQ(S_OK, GaussianBlur(coarse[c].View(), fine[c].View(), kSmall, 2));
        ASSERT_EQ(S_OK, GaussianBlur(fine[c].View(), coarse[c].View(), kLarge, 10));
    }
    for (const int32_t maximum : {255, 4095}) {
        const TestMasks masks = IslandMasks({maximum});
        // An amount of 50 is 73 percent after the power, and a full sample gives just that for
        // either maximum: (255 * 73 + 128) / 256 = 73.
        const auto naive = [&](Rgb colour, int32_t x, int32_t y) {
            const int32_t sample = masks.masks[0].At(x, y),
                          weight = (sample * 73 + (maximum + 1) / 2) / (maximum + 1);
            // Outside the mask not even the gamma round trip may touch a colour.
            for (int c = 0; sample > 0 && c < 3; ++c) {
                const auto band = [&](int32_t u, int32_t v) {
                    return 65535 - std::clamp(fine[c].At(u, v) - coarse[c].At(u, v) + 32768, 0, 65535);
                };
                const uint32_t p = NaiveBoxMean(x, y, 5, [&](int32_t u, int32_t v) {
                    return IsWithin(band(u, v), 29491, 36044) ? 0 : 128;
                });
                const uint32_t e = 32768 + weight * (band(x, y) - 32768) / 100, a = power(colour[c], 5 / 9.0);
                // At 73 percent e stays between 8848 and 56687, so neither divisor gets to 0, and
                // 65535 * 65535 still fits into 32 bits.
                const uint32_t vivid = e <= 32768 ? 65535 - std::min((65535 - a) * 65535 / (2 * e), 65535u)
                                                  : std::min(a * 65535 / (2 * (65535 - e)), 65535u);
                // p is at most 128 of 255, so a strong edge keeps about half of its old value.
                colour[c] = power((a * p + vivid * (255 - p) + 128) / 255, 1.8);
            }
            return colour;
        };
        const auto apply = [&](auto in, auto out) {
            return CMaskSkinSmoothAdjuster().SkinSmooth(CopiedBlock(in, out, 384), masks.views, setting);
        };
        ExpectMapsNoiseAs(apply, naive);
    }
}

}  // namespace
}  // namespace pixora
