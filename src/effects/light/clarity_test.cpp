/*
 * Checks clarity on grey edges with results that can be worked out by hand, checks the table of
 * weights in several colour spaces, and compares the ways of running it on noise. WithClarity
 * joins the two steps of the engine for the tests of whole pictures.
 */
#include "effects/light/clarity.h"

#include "effects/light/clarity_weights.h"
#include "effects/light/light_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

GuardedPlane<uint16_t> WithClarity(GuardedPlane<uint16_t> picture, int32_t nClarity) {
    // The copy only gives the blur its size; GetBlur overwrites its colours. It has to run before
    // SetClarity, which changes the picture in place.
    auto blur = picture;
    const PixelBuffer buffer = BufferOf(picture.View());
    const CClarityAdjuster engine;
    EXPECT_EQ(engine.GetBlur(buffer, buffer.nWidth, buffer.nHeight, BufferOf(blur.View())), S_OK);
    EXPECT_EQ(engine.SetClarity(buffer, buffer, BufferOf(blur.View()), nClarity), S_OK);
    return picture;
}

TEST(Clarity, Setting) {
    ExpectSettingWorks<CClaritySetting>({.nRead = 4});
}

TEST(Clarity, SteepensOrSoftensAnEdge) {
    constexpr struct {
        int32_t left, right, nClarity, newLeft, newRight;
    } kCases[] = {
        {20000, 40000, 60, 17143, 42857}, {20000, 40000, -60, 22857, 37143}, {8000, 60000, 60, 6077, 64370}};
    for (const auto& c : kCases) {
        auto picture =
            WithClarity(GreyPicture(640, 640, [&](int32_t x, int32_t) { return x < 320 ? c.left : c.right; }),
                        c.nClarity);
        for (int32_t channel = 0; channel < 3; ++channel) {
            EXPECT_NEAR(picture.At(319, 0, channel), c.newLeft, 1);
            EXPECT_NEAR(picture.At(320, 333, channel), c.newRight, 1);
            // The window of column 309 ends at 319 and that of column 330 begins at 320, so
            // neither crosses the edge and the blur equals the sample.
            EXPECT_EQ(picture.At(309, 333, channel), c.left);
            EXPECT_EQ(picture.At(330, 333, channel), c.right);
        }
    }
}

TEST(Clarity, WeighsTheMidtonesOfEveryColourSpace) {
    constexpr struct {
        ColorSpace space;
        // Weights are given in 255ths. The sample 40000 exceeds its boundary of 255 and is read as
        // 255, and 240 * 257 is the level 240 of 8 bits in 16 bits, with the same weight of 31.
        int32_t boundary, sample, weight;
    } kCases[] = {{ROMMRGB_SPACE, 65535, 2599, 0},
                  {ROMMRGB_SPACE, 65535, 2600, 1},
                  {ROMMRGB_SPACE, 65535, 9000, 104},
                  {ROMMRGB_SPACE, 65535, 56700, 255},
                  {ROMMRGB_SPACE, 65535, 65535, 6},
                  {SRGB_SPACE, 255, 56, 0},
                  {SRGB_SPACE, 255, 239, 255},
                  {SRGB_SPACE, 255, 240, 31},
                  {SRGB_SPACE, 255, 40000, 5},
                  {SRGB64_SPACE, 65535, 240 * 257, 31},
                  {SRGB64_SPACE, 0, 9, 5}};
    for (const auto& c : kCases) {
        const ClarityWeights weights({.nChannelBoundary = c.boundary, .eColorSpace = c.space});
        EXPECT_FLOAT_EQ(weights(c.sample) * 255, c.weight) << c.space << ' ' << c.sample;
    }
}

TEST(Clarity, IsTheSameInEveryWayAndNeutralAtZero) {
    const auto noise = GuardedPlane<uint16_t>(211, 131).FillWithNoise();
    ExpectSameInEveryWay([&] { return WithClarity(noise, 100); });
    // An amount of 0 makes the gain 0, so not even rounding may change a sample.
    EXPECT_TRUE(WithClarity(noise, 0) == noise);
}

}  // namespace
}  // namespace pixora
