/*
 * Tests the saturation effect with known colours, against a slow computation of single pixels, and
 * for greys over the whole 8-bit cube. Most cases go through the shared engine, which is const and
 * keeps nothing between them, and run it in place with one buffer as input and output. The chroma
 * curve for 8-bit colours is tested on its own through its table.
 */
#include "effects/light/saturation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "pixel/pixel_testing.h"
#include "pixel/working_space.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using testing::BufferOf;
using testing::GuardedPlane;
using Colour = std::array<uint16_t, 4>;  // blue, green, red, alpha

const CSaturationControl kEngine;

CSaturationSetting Percent(int32_t nSaturation) {
    CSaturationSetting setting;
    setting.nSaturation = nSaturation;
    return setting;
}

// The pixel is a copy that the effect overwrites in place, as a picture of one pixel; the caller's
// colour stays as it was. A boundary of 255 makes its samples count as 8-bit ones.
Colour Saturated(int32_t nSaturation, Colour pixel, int32_t nBoundary = 65535) {
    PixelBuffer buffer = BufferOf({pixel.data(), 1, 1, 4, 4});
    buffer.nChannelBoundary = nBoundary;
    EXPECT_EQ(S_OK, kEngine.SetSaturationEffect(buffer, buffer, Percent(nSaturation)));
    return pixel;
}

void ExpectNear(const Colour& expected, const Colour& pixel, int tolerance) {
    for (int c = 0; c < 4; ++c) EXPECT_NEAR(expected[c], pixel[c], tolerance) << "channel " << c;
}

TEST(Saturation, Setting) {
    ExpectSettingWorks<CSaturationSetting>({.nRead = 4});
}

TEST(Saturation, NoEffectAtZeroAndOutOfRange) {
    // An amount out of range counts as no effect and is not cut to the nearest limit.
    for (const int32_t percent : {0, 101, -101}) EXPECT_TRUE(Percent(percent).IsNoEffect());
    for (const int32_t percent : {-100, -1, 1, 100}) EXPECT_FALSE(Percent(percent).IsNoEffect());
}

TEST(Saturation, KnownColours) {
    // The gap between blue and red shows the change: 20000 grows to 27841 at 50 percent and
    // shrinks to 10331 at -50. Alpha stays at 7.
    ExpectNear({5952, 18463, 33793, 7}, Saturated(50, {10000, 20000, 30000, 7}), 2);
    ExpectNear({16226, 21390, 26557, 7}, Saturated(-50, {10000, 20000, 30000, 7}), 2);

    // 8-bit values: 128 is the sRGB grey with the luminance of the colour.
    ExpectNear({90, 90, 90, 7}, Saturated(70, {90, 90, 90, 7}, 255), 0);
    ExpectNear({128, 128, 128, 7}, Saturated(-100, {50, 100, 200, 7}, 255), 1);
    ExpectNear({79, 147, 210, 7}, Saturated(50, {100, 150, 200, 7}, 255), 1);
    ExpectNear({134, 119, 105, 7}, Saturated(-50, {150, 120, 90, 7}, 255), 1);
}

// The single-colour conversions, one pixel at a time.
Colour NaivelySaturated(int32_t nSaturation, const uint16_t* pixel) {
    static const CLUVColorContext luv;
    const int32_t k = 100 + nSaturation;
    // Pixels hold blue first but the conversions take red first, so the order is turned here and
    // turned back in the result.
    uint16_t rgb[] = {pixel[2], pixel[1], pixel[0]};
    int32_t planes[3];
    if (nSaturation > 0) {
        g_LABColorContext.RGBToLAB(rgb, planes);
        // Starts at 1 because plane 0 is the lightness. The division cuts toward zero, so the
        // added 50 rounds only positive values to the nearest: with a factor of 163, 1 becomes 2
        // but -1 stays -1. The engine must match this exactly.
        for (int i = 1; i < 3; ++i) planes[i] = (planes[i] * k + 50) / 100;
        g_LABColorContext.LABToRGB(planes, rgb);
    } else {
        // Amounts below zero go through L*u*v*. At -100 the factor is 0 and both colour planes
        // become 50 / 100 = 0, which leaves the lightness alone.
        luv.RGBToLUV(rgb[0], rgb[1], rgb[2], planes[0], planes[1], planes[2]);
        luv.LUVToRGB(planes[0], std::clamp((planes[1] * k + 50) / 100, -87817, 144177),
                     std::clamp((planes[2] * k + 50) / 100, -91749, 79953), rgb[0], rgb[1], rgb[2]);
    }
    return {rgb[2], rgb[1], rgb[0], pixel[3]};
}

TEST(Saturation, EqualsANaiveComputation) {
    const int32_t width = testing::PictureSide(701), height = testing::PictureSide(300);
    const auto source = GuardedPlane<uint16_t>(width, height).FillWithNoise();
    // Both ends of the range, the smallest steps to either side of zero, and a middle value for
    // each of the two colour spaces.
    for (const int32_t percent : {-100, -37, -1, 1, 63, 100}) {
        auto expected = source;
        for (int32_t i = 0; i < width * height; ++i) {
            uint16_t* pixel = &expected.At(i % width, i / width);
            std::ranges::copy(NaivelySaturated(percent, pixel), pixel);
        }
        testing::ExpectSameInEveryWay([&] {
            // Each run needs a fresh copy, as the effect overwrites its input.
            auto picture = source;
            const PixelBuffer buffer = BufferOf(picture.View());
            EXPECT_EQ(S_OK, kEngine.SetSaturationEffect(buffer, buffer, Percent(percent)));
            EXPECT_TRUE(picture == expected) << percent;
            return picture;
        });
    }
}

// Colours from all over the 8-bit cube.
TEST(Saturation, WithoutColourOnlyTheLightnessIsLeft) {
    // Both steps are odd, so the blue byte passes through all 256 values. A step of 61 gives
    // 275037 colours, 6011 only 2792.
    constexpr int32_t kStep = testing::kSanitized ? 6011 : 61;
    std::vector<Colour> before;
    for (int32_t i = 0; i < 1 << 24; i += kStep) {
        uint16_t red = i >> 16, green = i >> 8 & 255, blue = i & 255;
        g_ROMMRGBColorContext.SRGBToProPhotoRGB(red, green, blue, 65535);
        before.push_back({blue, green, red, 0});
    }
    auto after = before;
    const auto count = static_cast<int32_t>(after.size());
    // All colours form a single row, one pixel high.
    const PixelBuffer row = BufferOf({after[0].data(), count, 1, after.size() * 4, 4});
    ASSERT_EQ(S_OK, kEngine.SetSaturationEffect(row, row, Percent(-100)));

    const auto lightness = [](const Colour& colour) {
        const uint16_t rgb[] = {colour[2], colour[1], colour[0]};
        int32_t lab[3];
        g_LABColorContext.RGBToLAB(rgb, lab);
        return lab[0];
    };
    for (int32_t i = 0; i < count; ++i) {
        // Given a list, minmax returns copies, so the two values outlive the temporary list.
        const auto [lowest, highest] = std::minmax({after[i][0], after[i][1], after[i][2]});
        // Grey means that the channels lie within 2 of each other. The number printed on failure
        // is the packed 8-bit colour.
        ASSERT_LE(highest - lowest, 2) << i * kStep;
        ASSERT_NEAR(lightness(before[i]), lightness(after[i]), 4) << i * kStep;
    }
}

TEST(Saturation, ChromaCurve) {
    struct Case {
        int32_t boundary, percent, from, to;
    };
    // The curve is a line through 0 with a slope of 1 + percent / 100, cut at the boundary: at 100
    // percent 60 becomes 120, while 200 would be 400 and ends at 255.
    const Case cases[] = {{255, 100, 60, 120}, {255, 100, 200, 255}, {255, -50, 200, 100},
                          {255, -100, 255, 0}, {255, 0, 77, 77},     {65535, 100, 20000, 40000}};
    for (const Case& c : cases) {
        CSaturationAdjuster adjuster;
        ASSERT_EQ(S_OK, adjuster.SetBoundary(c.boundary));
        ASSERT_EQ(S_OK, adjuster.SetSaturation(c.percent));
        EXPECT_NEAR(c.to, adjuster.Table()[c.from], 1) << c.percent;
        // A refused amount must leave the table of the last accepted one in place.
        EXPECT_EQ(E_INVALIDARG, adjuster.SetSaturation(101));
        EXPECT_NEAR(c.to, adjuster.Table()[c.from], 1);
    }
}

TEST(Saturation, RefusesBuffersWithoutSamples) {
    uint16_t pixel[4] = {1, 2, 3, 4};
    const PixelBuffer buffer = testing::BufferOf({pixel, 1, 1, 4, 4});
    EXPECT_EQ(E_POINTER, kEngine.SetSaturationEffect({}, buffer, Percent(9)));
    EXPECT_EQ(E_POINTER, kEngine.SetSaturationEffect(buffer, {}, Percent(9)));
    // Neither failed call may have touched the samples.
    EXPECT_EQ((Colour{1, 2, 3, 4}), std::to_array(pixel));
}

}  // namespace
}  // namespace pixora
