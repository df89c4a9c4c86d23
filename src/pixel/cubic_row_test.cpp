/*
 * Checks the cubic sampler of shifted strips against three references: interpolation of one pixel
 * at a time, its own results for whole strips, and its results with the full picture at hand.
 * RandomStrip makes the shifts, from a seed that depends on the place. The 64 bits a call returns
 * tell which pixels of the strip lie outside the picture.
 */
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

// The same x and y give the same shifts. Every seventh dx and every fifth dy is a whole number,
// which puts the sample exactly on a column or row of pixels; at i = 0 and 35 both are whole.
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
        // The strip begins at column 0 or 22, and 22 + 61 = 83 is the picture's width, so shifts
        // of up to 5 cross the left edge in even rows and the right one in odd rows.
        const ShiftedStrip strip = RandomStrip(y % 2 * 22, y, 61, 5);
        uint16_t pixels[4 * 61];
        const uint64_t outside = SampleCubicStrip(source, strip, pixels);
        for (int32_t i = 0; i < strip.count; ++i) {
            const double px = strip.x + i + double{strip.dx[i]}, py = y + double{strip.dy[i]};
            // A place less than one pixel beyond the edge still counts as inside, though its
            // colour is that of the clamped place below: -0.5 is inside, -1 is not.
            EXPECT_EQ(px <= -1 || py <= -1 || px >= kWidth || py >= kHeight, outside >> i & 1);
            const double cx = std::clamp(px, 0.0, kWidth - 1.0), cy = std::clamp(py, 0.0, kHeight - 1.0);
            uint16_t expected[3];
            InterpolatePixel(source.pixels.pBuffer, kWidth, kHeight, source.pixels.nStride, cx, cy, expected,
                             0.5f);
            for (int c = 0; c < 3; ++c) ASSERT_NEAR(expected[c], pixels[4 * i + c], 1) << px << ", " << py;
            // Alpha is not interpolated: it is that of the nearest pixel and must match exactly.
            ASSERT_EQ(picture.At(cx + 0.5, cy + 0.5, 3), pixels[4 * i + 3]);
        }
    }
}

TEST(CubicRow, ColoursAtPlacesOfTheirOwnAreThoseOfWholePixelsThere) {
    constexpr int32_t kSide = 160;
    auto picture = GuardedPlane<uint16_t>(kSide, kSide).FillWithNoise();
    const PictureWindow source{testing::BufferOf(picture.View()), 0, 0, kSide, kSide};
    std::minstd_rand random;
    const auto upTo = [&](int32_t most) { return static_cast<int32_t>(random() % (most + 1)); };
    for (int round = 0; round < 500; ++round) {
        // Neighbours read side by side for a while, as behind a lens, or anywhere within reach.
        const float stretch = static_cast<float>(upTo(30)) / 100, reach = round % 4 ? 0.0f : 8.0f;
        const int32_t count = 1 + upTo(63), x = upTo(kSide - count), y = upTo(kSide - 1);
        ShiftedStrip strips[3];
        for (int c = 0; c < 3; ++c) {
            strips[c] = RandomStrip(x, y, count, reach);
            for (int32_t i = 0; i < count; ++i) {
                strips[c].dx[i] += stretch * static_cast<float>(i - 20 + c);
                strips[c].dy[i] += stretch * static_cast<float>(30 - i) / 2 + 0.4f * static_cast<float>(c);
            }
        }
        testing::ExpectSameInEveryWay([&] {
            uint16_t whole[3][4 * 64], pixels[4 * 64];
            uint64_t outside[3];
            for (int c = 0; c < 3; ++c) outside[c] = SampleCubicStrip(source, strips[c], whole[c]);
            EXPECT_EQ(outside[1], SampleCubicStrip(source, strips, pixels));
            bool bSame = true;
            // Alpha has no place of its own and comes with the middle strip, as does the mask.
            for (int32_t i = 0; i < 4 * count; ++i) bSame &= pixels[i] == whole[i % 4 == 3 ? 1 : i % 4][i];
            return bSame;
        });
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
    // Cubic weights can overshoot the samples around them, so the result has to be held to the
    // buffer's boundary.
    for (int32_t i = 0; i < 4 * strip.count; ++i) EXPECT_LE((&whole.At(0, 0))[i], 255);
    // The window is just large enough: a shift of -3 takes column 30 to 27 and row 38 to 35, and
    // the cubic also reads one pixel before, at 26 and 34.
    testing::ExpectSameInEveryWay([&] { return sample({26, 34, kWidth, kHeight}) == whole; });
}

TEST(CubicRow, WildShiftsLieOutside) {
    auto picture = GuardedPlane<uint16_t>(1, 1).FillWithNoise();
    const ShiftedStrip strip{0, 0, 4, {0, NAN, INFINITY, 0}, {0, 0, 0, -3e38f}};
    uint16_t pixels[16];
    // NaN counts as outside although it fails each comparison with an edge. The places outside
    // still get the picture's one pixel.
    EXPECT_EQ(0b1110u, SampleCubicStrip({testing::BufferOf(picture.View()), 0, 0, 1, 1}, strip, pixels));
    for (int i = 0; i < 16; ++i) EXPECT_EQ(picture.At(0, 0, i % 4), pixels[i]);
}

}  // namespace
}  // namespace pixora
