// For the tests of effects that change each pixel by its colour. `apply(in, out)` runs the effect.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>

#include "pixel/hsv.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora::testing {

using Rgb = std::array<int32_t, 3>;
constexpr Rgb kOrange{30000, 20000, 10000}, kBlue{9000, 14000, 36000};

constexpr Rgb Grey(int32_t level) {
    return {level, level, level};
}

inline ::testing::AssertionResult IsNear(const Rgb& expected, const Rgb& actual, int32_t tolerance = 2) {
    for (int c = 0; c < 3; ++c) {
        if (std::abs(expected[c] - actual[c]) <= tolerance) continue;
        return ::testing::AssertionFailure()
               << ::testing::PrintToString(actual) << " instead of " << ::testing::PrintToString(expected);
    }
    return ::testing::AssertionSuccess();
}

struct Hsv {
    explicit Hsv(const Rgb& rgb) { RGB16ToHSV(rgb[0], rgb[1], rgb[2], H, S, V); }
    Hsv(int32_t H, int32_t S, int32_t V) : H(H), S(S), V(V) {}

    Rgb ToRgb() const {
        uint16_t red, green, blue;
        HSVToRGB16(H, S, V, red, green, blue);
        return {red, green, blue};
    }

    int32_t H = 0, S, V;
};

inline Rgb ColourAt(const uint16_t* pixel) {
    return {pixel[2], pixel[1], pixel[0]};
}

// What becomes of a picture of one pixel.
template <class Apply>
Rgb Mapped(const Rgb& rgb, Apply apply) {
    uint16_t pixel[] = {uint16_t(rgb[2]), uint16_t(rgb[1]), uint16_t(rgb[0]), 0};
    const PixelBuffer buffer = BufferOf({pixel, 1, 1, 4, 4});
    EXPECT_EQ(S_OK, apply(buffer, buffer));
    return ColourAt(pixel);
}

// More than one strip wide.
constexpr int32_t kNoiseWidth = 301, kNoiseHeight = 23;

inline GuardedPlane<uint16_t> NoisePicture() {
    return GuardedPlane<uint16_t>(kNoiseWidth, kNoiseHeight).FillWithNoise();
}

// On that noise each pixel becomes naive(colour, x, y) and keeps its alpha; in place and into another
// buffer, and with the same bytes in every way.
template <class Apply, class Naive>
void ExpectMapsNoiseAs(Apply apply, Naive naive, int32_t tolerance = 0) {
    auto source = NoisePicture();
    auto result = source;
    ASSERT_EQ(S_OK, apply(BufferOf(result.View()), BufferOf(result.View())));
    for (int32_t y = 0; y < kNoiseHeight; ++y) {
        for (int32_t x = 0; x < kNoiseWidth; ++x) {
            const Rgb colour = ColourAt(source.View().At(x, y));
            ASSERT_TRUE(IsNear(naive(colour, x, y), ColourAt(result.View().At(x, y)), tolerance))
                << "from " << ::testing::PrintToString(colour) << " at " << x << ", " << y;
            ASSERT_EQ(source.At(x, y, 3), result.At(x, y, 3));
        }
    }
    ExpectSameInEveryWay([&] {
        GuardedPlane<uint16_t> other(kNoiseWidth, kNoiseHeight);
        return apply(BufferOf(source.View()), BufferOf(other.View())) == S_OK && other == result;
    });
}

}  // namespace pixora::testing
