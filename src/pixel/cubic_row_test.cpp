#include "pixel/cubic_row.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "pixel/interpolate.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;

constexpr int32_t kWidth = 83, kHeight = 41;

ShiftedStrip RandomStrip(int32_t x, int32_t y, int32_t count, float reach) {
    std::minstd_rand random(x + 100 * y + 1);
    std::uniform_real_distribution<float> shift(-reach, reach);
    ShiftedStrip strip{x, y, count};
    for (int32_t i = 0; i < count; ++i) {
        strip.dx[i] = i % 7 == 0 ? std::round(shift(random)) : shift(random);
        strip.dy[i] = i % 5 == 0 ? std::round(shift(random)) : shift(random);
    }
    return strip;
}

TEST(CubicRow, FollowsInterpolatePixelAndReadsTheEdgeOutside) {
    auto picture = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise();
    const PictureWindow source{testing::BufferOf(picture.View()), 0, 0, kWidth, kHeight};
    for (int32_t y = 0; y < kHeight; ++y) {
        const ShiftedStrip strip = RandomStrip(y % 2 * 22, y, 61, 5);
        uint16_t pixels[4 * 61], single[4 * 61] = {};
        const uint64_t outside = SampleCubicStrip(source, strip, pixels);
        for (const int c : {0, 2}) EXPECT_EQ(outside, SampleCubicStrip(source, strip, c, single));
        for (int32_t i = 0; i < strip.count; ++i) ASSERT_EQ(0, single[4 * i + 1] | single[4 * i + 3]);
        EXPECT_EQ(outside, SampleCubicStrip(source, strip, 1, single));
        for (int32_t i = 0; i < strip.count; ++i) {
            const double px = strip.x + i + double{strip.dx[i]}, py = y + double{strip.dy[i]};
            EXPECT_EQ(px <= -1 || py <= -1 || px >= kWidth || py >= kHeight, outside >> i & 1);
            const double cx = std::clamp(px, 0.0, kWidth - 1.0), cy = std::clamp(py, 0.0, kHeight - 1.0);
            uint16_t expected[3];
            InterpolatePixel(source.pixels.pBuffer, kWidth, kHeight, source.pixels.nStride, cx, cy, expected,
                             0.5f);
            for (int c = 0; c < 3; ++c) {
                ASSERT_NEAR(expected[c], pixels[4 * i + c], 1) << px << ", " << py;
                ASSERT_EQ(pixels[4 * i + c], single[4 * i + c]);
            }
            ASSERT_EQ(picture.At(cx + 0.5, cy + 0.5, 3), pixels[4 * i + 3]);
            ASSERT_EQ(pixels[4 * i + 3], single[4 * i + 3]);
        }
    }
}

TEST(CubicRow, AWindowGivesTheBytesOfThePictureInAllInstructionSets) {
    auto picture = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise(1, 255);
    PixelBuffer pixels = testing::BufferOf(picture.View());
    pixels.nChannelBoundary = 255;
    const ShiftedStrip strip = RandomStrip(30, 38, 53, 3);
    const auto sample = [&](const MVRECT& rect) {
        GuardedPlane<uint16_t> result(strip.count, 1);
        SampleCubicStrip({pixels.Sub(rect), rect.left, rect.top, kWidth, kHeight}, strip, &result.At(0, 0));
        return result;
    };
    auto whole = sample(pixels.Rect());
    for (int32_t i = 0; i < 4 * strip.count; ++i) EXPECT_LE((&whole.At(0, 0))[i], 255);
    testing::ExpectSameInEveryWay([&] { return sample({26, 34, kWidth, kHeight}) == whole; });
}

TEST(CubicRow, WildShiftsLieOutside) {
    auto picture = GuardedPlane<uint16_t>(1, 1).FillWithNoise();
    const ShiftedStrip strip{0, 0, 4, {0, NAN, INFINITY, 0}, {0, 0, 0, -3e38f}};
    uint16_t pixels[16];
    EXPECT_EQ(0b1110u, SampleCubicStrip({testing::BufferOf(picture.View()), 0, 0, 1, 1}, strip, pixels));
    for (int i = 0; i < 16; ++i) EXPECT_EQ(picture.At(0, 0, i % 4), pixels[i]);
}

}  // namespace
}  // namespace pixora
