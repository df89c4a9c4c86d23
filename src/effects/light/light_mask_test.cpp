/*
 * Checks the radii against worked sizes and the mask against a formula written out independently.
 * Both precisions run through the same cases, on 8-bit and 16-bit boundaries.
 */
#include "effects/light/light_mask.h"

#include <cmath>

#include "effects/light/light_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(LightMask, RadiiFollowTheWholePicture) {
    EXPECT_EQ(GetMaskRadii3(2047, 800), (MaskRadii{3, 6, 9}));
    EXPECT_EQ(GetMaskRadii3(4096, 3000), (MaskRadii{12, 24, 36}));
    // A height of 10 leaves room for a radius of 4 at most, which cuts 6 and 9 down.
    EXPECT_EQ(GetMaskRadii3(2047, 10), (MaskRadii{3, 4, 4}));
    EXPECT_EQ(GetMaskRadii4(6000, 4000, 1), (MaskRadii{12, 23, 35}));
    EXPECT_EQ(GetMaskRadii4(300, 200, 1), (MaskRadii{1, 2, 3}));
    // 300 / 0.5 / 1024 = 0.586, which makes 0.586 * k: the first is raised to 1, the others round
    // to 1 and 2.
    EXPECT_EQ(GetMaskRadii4(300, 200, 0.5f), (MaskRadii{1, 1, 2}));
    EXPECT_EQ(GetMaskRadii4(300, 200, 1e30f), (MaskRadii{99, 99, 99}));
}

TEST(LightMask, MarksWhatIsDarkerThanItsSurroundingsOnTheScaleOfTheBoundary) {
    for (const auto get : {GetLumiGradientMask3, GetLumiGradientMask4}) {
        for (const int32_t boundary : {255, 65535}) {
            const auto power = [&](double share) { return std::round(boundary * std::pow(share, 0.55)); };
            const int32_t grey = boundary * 4 / 5;
            auto picture =
                GreyPicture(31, 31, [&](int32_t x, int32_t y) { return x == 15 && y == 15 ? 0 : grey; });
            GuardedPlane<uint16_t> mask(31, 31, 1);
            PixelBuffer source = BufferOf(picture.View());
            source.nChannelBoundary = boundary;
            ASSERT_EQ(get(source, {1, 2, 3}, -10, BufferOf(mask.View())), S_OK);

            double gradient = 0;
            // Boxes of radius 1, 2 and 3 hold 9, 25 and 49 pixels, one of them black. At boundary
            // 255 the grey becomes 226, the mean of the three logarithms is 5.365, and a tenth of
            // it raised to 0.55 gives a mask of 181.
            for (const double pixels : {9, 25, 49})
                gradient += std::log(1 + power(0.8) * (pixels - 1) / pixels) / 3;
            EXPECT_NEAR(mask.At(15, 15), power(std::min(gradient / 10, 1.0)), 1);
            // This pixel is brighter than its blurs, which contain the black one, and the corner
            // equals its blurs. Neither is darker than its surroundings, so both stay 0.
            EXPECT_EQ(mask.At(16, 15), 0);
            EXPECT_EQ(mask.At(0, 0), 0);
            EXPECT_EQ(get(source, {1, 2, 3}, LightInfoResult().fMinGradient, BufferOf(mask.View())),
                      E_INVALIDARG);
        }
    }
}

TEST(LightMask, NeverPassesTheBoundaryAndIsTheSameInEveryWay) {
    GuardedPlane<uint16_t> picture(131, 67);
    PixelBuffer source = BufferOf(picture.FillWithNoise().View());
    for (const auto get : {GetLumiGradientMask3, GetLumiGradientMask4}) {
        for (const int32_t boundary : {0, 255, 65535}) {
            source.nChannelBoundary = boundary;
            ExpectSameInEveryWay([&] {
                GuardedPlane<uint16_t> mask(131, 67, 1);
                // A limit this close to zero lets small differences reach a full mask, which puts
                // the upper bound to the test. With boundary 0 the whole mask must be 0.
                EXPECT_EQ(get(source, {2, 4, 7}, -0.1f, BufferOf(mask.View())), S_OK);
                for (int32_t p = 0; p < 131 * 67; ++p) EXPECT_LE(mask.At(p % 131, p / 131), boundary);
                return mask;
            });
        }
    }
}

}  // namespace
}  // namespace pixora
