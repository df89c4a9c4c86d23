/*
 * Holds the HSV conversions against a definition written in plain 64-bit divisions. NaiveHSV16 and
 * NaiveRGB16 are that definition; the single-colour functions must equal it, and the row functions
 * must equal the single ones under every available instruction set. All comparisons are exact, so
 * a change in rounding by one step fails; only the loss of a 16-bit round trip has a tolerance.
 */
#include "pixel/hsv.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using Triple = std::array<int32_t, 3>;

// The definition in plain integers.
Triple NaiveHSV16(int64_t R, int64_t G, int64_t B) {
    const int64_t max = std::max({R, G, B}), min = std::min({R, G, B}), d = max - min;
    const int64_t value = (32640 * max + 32768) / 65535;
    // Grey leaves here, so below neither d nor max can be 0.
    if (d == 0) return {0, 0, static_cast<int32_t>(value)};
    // The later assignments win: red goes before green and green before blue when two channels are
    // equally high. A sector has 5440 steps here, the whole circle 32640.
    int64_t hue = ((R - G) * 5440 + d / 2) / d + 21760;
    if (G == max) hue = ((B - R) * 5440 + d / 2) / d + 10880;
    if (R == max) hue = ((G - B) * 5440 + d / 2) / d;
    if (hue < 0) hue += 32640;
    // The hue goes from 32640 to 36000 steps, rounded to the nearest. Taking the rounded share of
    // min away from 32640 makes halves of the saturation round down: max 65280 and min 1 give
    // 32639, not 32640.
    return {static_cast<int32_t>((36000 * hue + 16320) / 32640),
            static_cast<int32_t>(32640 - (32640 * min + max / 2) / max), static_cast<int32_t>(value)};
}

// A hue of 9000 at full S and V lies in sector 1 with f = 3000: q is 16320 and p is 0, so {q, V,
// p} becomes 32768, 65535, 0.
Triple NaiveRGB16(int64_t H, int64_t S, int64_t V) {
    const int64_t f = H % 6000;
    const auto share = [&](int64_t part) { return ((32640 - (S * part + 3000) / 6000) * V + 16320) / 32640; };
    const int64_t p = share(6000), q = share(f), t = share(6000 - f);
    const std::array<int64_t, 3> sectors[] = {{V, t, p}, {q, V, p}, {p, V, t},
                                              {p, q, V}, {t, p, V}, {V, p, q}};
    Triple rgb;
    for (int c = 0; c < 3; ++c) rgb[c] = (65535 * sectors[std::min<int64_t>(H / 6000, 5)][c] + 16320) / 32640;
    return rgb;
}

TEST(Hsv, KnownColours) {
    struct Case {
        std::array<uint8_t, 3> rgb;
        Triple hsv;
    };
    // Magenta has 30001 because the quotient is cut towards zero: (-255 * 6000 + 127) / 255 is
    // -5999, and 36000 is added.
    const Case cases[] = {
        {{255, 0, 0}, {0, 32640, 32640}},
        {{0, 0, 255}, {24000, 32640, 32640}},
        {{0, 255, 255}, {18000, 32640, 32640}},
        {{255, 0, 255}, {30001, 32640, 32640}},
        {{200, 100, 50}, {2000, 24480, 25600}},
        {{128, 128, 128}, {-1, 0, 16384}},
        {{0, 0, 0}, {-1, 0, 0}},
    };
    for (const Case& c : cases) {
        Triple hsv;
        RGB8ToHSV(c.rgb[0], c.rgb[1], c.rgb[2], hsv[0], hsv[1], hsv[2]);
        EXPECT_EQ(c.hsv, hsv);
    }
    int32_t H = 77, S = 77, V = 77;
    RGB16ToHSV(65535, 65535, 65535, H, S, V);
    EXPECT_EQ((Triple{77, 0, 32640}), (Triple{H, S, V}));
    // A difference of 1 is enough for a hue, so 77 gives way to 0, but the saturation (32640 +
    // 32767) / 65535 is cut to 0.
    RGB16ToHSV(65535, 65534, 65534, H, S, V);
    EXPECT_EQ((Triple{0, 0, 32640}), (Triple{H, S, V}));
    uint16_t R, G, B;
    // 36000 is just beyond the circle and counts as the start of the last sector, 30000, which is
    // magenta.
    HSVToRGB16(36000, 32640, 32640, R, G, B);
    EXPECT_EQ((std::array<uint16_t, 3>{65535, 0, 65535}), (std::array{R, G, B}));
    HSVToRGB16(-1, 0, 16320, R, G, B);
    EXPECT_EQ((std::array<uint16_t, 3>{32768, 32768, 32768}), (std::array{R, G, B}));
}

TEST(Hsv, Every8BitColourComesBack) {
    int32_t changed = 0;
    // The step of 17 is odd, so the shorter run still meets all values of the lowest byte.
    for (int32_t colour = 0; colour < 1 << 24; colour += testing::kSanitized ? 17 : 1) {
        const uint8_t rgb[] = {static_cast<uint8_t>(colour >> 16), static_cast<uint8_t>(colour >> 8),
                               static_cast<uint8_t>(colour)};
        int32_t H, S, V;
        uint8_t R, G, B;
        RGB8ToHSV(rgb[0], rgb[1], rgb[2], H, S, V);
        HSVToRGB8(H, S, V, R, G, B);
        changed += R != rgb[0] || G != rgb[1] || B != rgb[2];
    }
    EXPECT_EQ(0, changed);
}

TEST(Hsv, ScalesEverySampleAndValueExactly) {
    // ValueOfSample replaces the division by shifts. Its largest sum, 2139127809 for sample 65535,
    // still fits in int32_t.
    for (int64_t i = 0; i < 65536; ++i) ASSERT_EQ((32640 * i + 32768) / 65535, ValueOfSample(i));
    for (int64_t i = 0; i <= 32640; ++i) ASSERT_EQ((65535 * i + 16320) / 32640, SampleOfValue(i));
}

// The six edges of the colour cube hold every hue that there is.
TEST(Hsv, EveryHueIsExactBothWays) {
    for (int32_t i = 0; i < 65536; ++i) {
        for (const auto [R, G, B] : {Triple{65535, i, 0},
                                     {i, 65535, 0},
                                     {0, 65535, i},
                                     {0, i, 65535},
                                     {i, 0, 65535},
                                     {65535, 0, i}}) {
            // May stay unset: the edges have a chroma of 65535 throughout, so RGB16ToHSV writes
            // the hue each time.
            Triple hsv;
            RGB16ToHSV(R, G, B, hsv[0], hsv[1], hsv[2]);
            ASSERT_EQ(NaiveHSV16(R, G, B), hsv);
        }
    }
    for (int32_t H = 0; H < 36000; ++H) {
        uint16_t R, G, B;
        HSVToRGB16(H, 32001, 31007, R, G, B);
        ASSERT_EQ(NaiveRGB16(H, 32001, 31007), (Triple{R, G, B}));
    }
}

TEST(Hsv, RowsEqualSingleColoursAndTheDefinition) {
    for (const int32_t width : {1, 2, 3, 4, 5, 7, 8, 9, 17, 100'003}) {
        const auto source = testing::GuardedPlane<uint16_t>(width, 1).FillWithNoise(width);
        std::vector<Triple> expected(width);
        // Starts as the source because the conversion back writes no alpha; the comparison of
        // whole planes below includes it.
        auto expectedBack = source;
        int32_t largestChange = 0;
        for (int32_t x = 0; x < width; ++x) {
            const uint16_t* pixel = source.View().At(x, 0);
            uint16_t* back = expectedBack.View().At(x, 0);
            auto& [H, S, V] = expected[x];
            // The single form leaves the hue of grey alone, while the row form and the definition
            // give 0.
            H = 0;
            RGB16ToHSV(pixel[2], pixel[1], pixel[0], H, S, V);
            EXPECT_EQ(NaiveHSV16(pixel[2], pixel[1], pixel[0]), expected[x]);
            HSVToRGB16(H, S, V, back[2], back[1], back[0]);
            EXPECT_EQ(NaiveRGB16(H, S, V), (Triple{back[2], back[1], back[0]}));
            for (int c = 0; c < 3; ++c) largestChange = std::max(largestChange, std::abs(pixel[c] - back[c]));
        }
        // The way there and back loses a little: V has 32641 levels for 65536 samples, and hue and
        // saturation are rounded too.
        EXPECT_LE(largestChange, 30);

        const testing::SwitchesRestored restored;
        for (const InstructionSet set : testing::AvailableInstructionSets()) {
            testing::UseInstructionSet(set);
            std::vector<int32_t> H(width), S(width), V(width);
            auto back = source;
            RGB16ToHSVRow(source.View().first, H.data(), S.data(), V.data(), width);
            HSVToRGB16Row(H.data(), S.data(), V.data(), back.View().first, width);
            for (int32_t x = 0; x < width; ++x) ASSERT_EQ(expected[x], (Triple{H[x], S[x], V[x]})) << x;
            EXPECT_TRUE(back == expectedBack) << static_cast<int>(set);
        }
    }
}

}  // namespace
}  // namespace pixora
