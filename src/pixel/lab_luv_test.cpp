/*
 * Checks the conversions to L*a*b* and L*u*v* and back, first on single colours and then on rows.
 * Four small helpers wrap the single-colour methods, taking and returning red, green, blue. Known
 * values, greys and extreme input are tested through them, and they later serve as the reference
 * for the row methods under each available instruction set. Another test sends 8-bit colours
 * through the working space and both conversions and bounds the change.
 */
#include "pixel/lab_luv.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

#include "pixel/working_space.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;
using Colour = std::array<uint16_t, 3>;  // red, green, blue
using Triple = std::array<int32_t, 3>;

// Built on first use and then shared, since the constructor fills a table of 65536 entries.
const CLUVColorContext& LUVContext() {
    static const CLUVColorContext context;
    return context;
}

Triple ToLAB(Colour rgb) {
    Triple lab;
    EXPECT_EQ(S_OK, g_LABColorContext.RGBToLAB(rgb.data(), lab.data()));
    return lab;
}
Colour FromLAB(Triple lab) {
    Colour rgb;
    EXPECT_EQ(S_OK, g_LABColorContext.LABToRGB(lab.data(), rgb.data()));
    return rgb;
}
Triple ToLUV(Colour rgb) {
    Triple luv;
    LUVContext().RGBToLUV(rgb[0], rgb[1], rgb[2], luv[0], luv[1], luv[2]);
    return luv;
}
Colour FromLUV(Triple luv) {
    Colour rgb;
    LUVContext().LUVToRGB(luv[0], luv[1], luv[2], rgb[0], rgb[1], rgb[2]);
    return rgb;
}

TEST(LabLuv, KnownColours) {
    // Red has Y = 18876, whose f is 43280, so L is 1.16 * 43280 - 10485.1, cut to 39719. Blue is 0
    // with f = 9039, which makes b 2 * (43280 - 9039) = 68482.
    EXPECT_EQ((Triple{39719, 91205, 68482}), ToLAB({65535, 0, 0}));
    EXPECT_EQ((Colour{65535, 0, 0}), FromLAB({39719, 91205, 68482}));
    EXPECT_EQ((Triple{0, 0, 0}), ToLAB({0, 0, 0}));
    EXPECT_EQ((Colour{0, 0, 0}), FromLAB({0, 0, 0}));
    // Not 65535: the weights of Y add up to 16383 of 16384, so white has Y = 65531, f = 65534 and
    // L = 65534.
    EXPECT_EQ(65534, ToLAB({65535, 65535, 65535})[0]);
    EXPECT_EQ((Colour{28690, 5184, 65535}), FromLAB({65535, 100000, -100000}));
    EXPECT_EQ(E_POINTER, g_LABColorContext.RGBToLAB(nullptr, Triple().data()));

    EXPECT_EQ((Triple{65533, 12, -3}), ToLUV({65535, 65535, 65535}));
    // Blue has a weight of 1 in 16384 in Y: (65535 + 8192) >> 14 is 4, and the table turns that
    // into L = 36.
    EXPECT_EQ((Triple{36, -73, -227}), ToLUV({0, 0, 65535}));
    EXPECT_EQ((Triple{0, 0, 0}), ToLUV({0, 0, 0}));
    EXPECT_EQ((Colour{0, 0, 0}), FromLUV({0, 500, -500}));
    for (const uint16_t value : FromLUV(ToLUV({32768, 32768, 32768}))) EXPECT_NEAR(32768, value, 3);
}

// With a and b at 0, X, Y and Z come from the same f, and the factors for red and green each add
// up to 1. The test demands exact equality, so even a difference of one from truncation fails.
TEST(LabLuv, WithoutChromaEveryLightnessIsGrey) {
    for (int32_t L = 0; L <= 65535; ++L) {
        const Colour grey = FromLAB({L, 0, 0});
        ASSERT_TRUE(grey[0] == grey[1] && grey[1] == grey[2]) << L;
    }
}

TEST(LabLuv, FarOutsideTheGamut) {
    // The loop compares no results; the calls only have to cope with such input. In the last check
    // f of Z is about 43522 - 500000, far below 0, so blue is clamped.
    constexpr int32_t kFar[] = {-1'000'000, -60'000, 0, 60'000, 1'000'000};
    for (const int32_t L : {-5000, 0, 1, 65535, 90'000}) {
        for (const int32_t first : kFar) {
            for (const int32_t second : kFar) {
                FromLAB({L, first, second});
                FromLUV({L, first, second});
            }
        }
    }
    // Much too yellow: blue cannot fall below 0.
    EXPECT_EQ(0, FromLAB({40000, 0, 1'000'000})[2]);
}

// A picture of all 8-bit colours, or a part of them under a sanitizer, in the working space and back.
TEST(LabLuv, Every8BitColourStaysWithinOneLevel) {
    // The step must be odd: even lines test L*a*b* and odd ones L*u*v*, so an even step would skip
    // the latter.
    constexpr int32_t kStep = testing::kSanitized ? 61 : 1;
    GuardedPlane<uint16_t> row(4096, 1);
    PixelBuffer buffer;
    // The buffer points into the row, so the transforms work in place and row.At sees their
    // results.
    buffer.pBuffer = row.View().first;
    buffer.nWidth = 4096;
    buffer.nHeight = 1;
    buffer.nStride = 4096 * 4;
    std::vector<uint16_t> L16(4096);
    std::vector<int32_t> L(4096), a(4096), b(4096);
    int32_t largestChange[2] = {};
    for (int32_t line = 0; line < 2 * 4096; line += kStep) {
        const auto sample = [&](int32_t x, int c) { return (line / 2 << 12 | x) >> (8 * c) & 255; };
        for (int32_t x = 0; x < 4096; ++x) {
            for (int c = 0; c < 3; ++c) row.At(x, 0, c) = sample(x, c);
        }
        // The row has just been refilled with 8-bit samples, so the buffer must be marked as sRGB
        // again.
        buffer.eColorSpace = SRGB_SPACE;
        g_ROMMRGBColorContext.ColorTransform(buffer, ROMMRGB_SPACE);
        if (line % 2 == 0) {
            g_LABColorContext.RGBToLABRow(buffer.pBuffer, L16.data(), a.data(), b.data(), 4096);
            g_LABColorContext.LABToRGBRow(L16.data(), a.data(), b.data(), buffer.pBuffer, 4096);
        } else {
            LUVContext().RGBToLUVRow(buffer.pBuffer, L.data(), a.data(), b.data(), 4096);
            LUVContext().LUVToRGBRow(L.data(), a.data(), b.data(), buffer.pBuffer, 4096);
        }
        g_ROMMRGBColorContext.ColorTransform(buffer, SRGB_SPACE);
        for (int32_t x = 0; x < 4096; ++x) {
            for (int c = 0; c < 3; ++c) {
                // Keeps one maximum per conversion, checked once after the loop.
                int32_t& largest = largestChange[line % 2];
                largest = std::max(largest, std::abs(row.At(x, 0, c) - sample(x, c)));
            }
        }
    }
    EXPECT_LE(largestChange[0], 1);
    EXPECT_LE(largestChange[1], 1);
}

TEST(LabLuv, RowsEqualSingleColours) {
    const testing::SwitchesRestored restored;
    // Widths on both sides of 4, 8 and 64 exercise the remainders that are left after whole groups
    // of pixels; 20'001 gives a long row.
    for (const int32_t width : {1, 3, 4, 5, 8, 9, 63, 64, 65, 20'001}) {
        const auto source = GuardedPlane<uint16_t>(width, 1).FillWithNoise(width);
        for (const InstructionSet set : testing::AvailableInstructionSets()) {
            SCOPED_TRACE(::testing::Message() << "width " << width << ", set " << static_cast<int>(set));
            testing::UseInstructionSet(set);
            std::vector<uint16_t> labL(width), onlyL(width);
            std::vector<int32_t> luvL(width), a(width), b(width), u(width), v(width);
            // All four start as copies of the source, so their alpha agrees from the start and the
            // row methods must not change it.
            auto lab = source, luv = source, expectedLab = source, expectedLuv = source;
            g_LABColorContext.RGBToLABRow(source.View().first, labL.data(), a.data(), b.data(), width);
            g_LABColorContext.RGBToLRow(source.View().first, onlyL.data(), width);
            EXPECT_EQ(onlyL, labL);
            LUVContext().RGBToLUVRow(source.View().first, luvL.data(), u.data(), v.data(), width);
            for (int32_t x = 0; x < width; ++x) {
                const uint16_t* pixel = source.View().At(x, 0);
                // Pixels are stored blue first while the helpers take red first, hence the
                // reversed indices here and 2 - c below.
                ASSERT_EQ(ToLAB({pixel[2], pixel[1], pixel[0]}), (Triple{labL[x], a[x], b[x]}));
                ASSERT_EQ(ToLUV({pixel[2], pixel[1], pixel[0]}), (Triple{luvL[x], u[x], v[x]}));
                // Stronger colours, so that some leave the gamut.
                a[x] = a[x] * 5 / 4;
                u[x] = u[x] * 5 / 4;
                // Uses the chroma just strengthened in the arrays, which the row methods read
                // after this loop. The comparison with the forward rows has to come before that
                // change.
                const Colour backLab = FromLAB({labL[x], a[x], b[x]}),
                             backLuv = FromLUV({luvL[x], u[x], v[x]});
                for (int c = 0; c < 3; ++c) {
                    expectedLab.At(x, 0, c) = backLab[2 - c];
                    expectedLuv.At(x, 0, c) = backLuv[2 - c];
                }
            }
            g_LABColorContext.LABToRGBRow(labL.data(), a.data(), b.data(), lab.View().first, width);
            LUVContext().LUVToRGBRow(luvL.data(), u.data(), v.data(), luv.View().first, width);
            EXPECT_TRUE(lab == expectedLab);
            EXPECT_TRUE(luv == expectedLuv);
        }
    }
}

}  // namespace
}  // namespace pixora
