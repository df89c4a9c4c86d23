/*
 * Checks CRGBColorContext through CSRGBColorContext in two ways: against numbers known beforehand,
 * and by sending colours out and back and comparing them with what went in. Matrices, luminance
 * and transfer curves are held to expected values, single-colour conversions run from one table of
 * cases, and HSL, HSV and L*a*b* also get random colours. The integer HSL must give back the very
 * same bytes, so it is compared exactly, where the conversions in doubles have tolerances.
 */
#include "pixel/rgb_context.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

#include "pixel/matrix3.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using Colour = std::array<double, 3>;

void ExpectNear(const Colour& expected, const Colour& actual, double tolerance) {
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(expected[i], actual[i], tolerance) << "value " << i;
}

TEST(RGBContext, MatricesOfSRGB) {
    const CSRGBColorContext context(GammaMode::Linear);
    // IEC 61966-2-1.
    const double expected[] = {0.4124, 0.3576, 0.1805, 0.2126, 0.7152, 0.0722, 0.0193, 0.1192, 0.9505};
    double toXYZ[9], toRGB[9], product[9];
    EXPECT_EQ(S_OK, context.GetRGBToXYZMatrix(toXYZ));
    EXPECT_EQ(S_OK, context.GetXYZToRGBMatrix(toRGB));
    MatrixMultiply(toXYZ, toRGB, product, 3);
    for (int i = 0; i < 9; ++i) {
        EXPECT_NEAR(expected[i], toXYZ[i], 1e-4);
        // The comparison i % 4 == 0 is 1 at 0, 4 and 8, the diagonal, so the product is held
        // against the identity matrix.
        EXPECT_NEAR(i % 4 == 0, product[i], 1e-12);
    }
    const Colour white{1, 1, 1};
    Colour xyz;
    double luminance = 0;
    EXPECT_EQ(S_OK, context.RGBToXYZ(white.data(), xyz.data()));
    // White has Y = 1, so X is x / y and Z is (1 - x - y) / y. With x = 0.3127 and y = 0.329 the
    // numerator of Z is 0.3583.
    ExpectNear({0.3127 / 0.329, 1, 0.3583 / 0.329}, xyz, 1e-12);
    EXPECT_EQ(S_OK, context.GetLuminance(white.data(), &luminance));
    EXPECT_NEAR(1, luminance, 1e-12);
    const double orange[] = {1, 0.5, 0};
    EXPECT_EQ(S_OK, context.GetLuminance(orange, &luminance));
    EXPECT_NEAR(0.2126 + 0.5 * 0.7152, luminance, 1e-3);
    EXPECT_EQ(E_POINTER, context.RGBToXYZ(nullptr, xyz.data()));
}

TEST(RGBContext, TransferCurves) {
    const CSRGBColorContext sRGB(GammaMode::SRGB), linear(GammaMode::Linear), power(GammaMode::Power);
    struct Case {
        const CSRGBColorContext& context;
        double encoded, decoded;
    };
    // 0.039 must lie on the straight part and 0.04 on the power part, so the curve has to switch
    // between them, below the 0.04045 of DecodeSRGB. The tolerance of 1e-15 tells the two parts
    // apart.
    const Case cases[] = {{sRGB, 0.039, 0.039 / 12.92},
                          {sRGB, 0.04, std::pow(0.095 / 1.055, 2.4)},
                          {linear, 0.3, 0.3},
                          {power, 0.5, std::pow(0.5, 2.19921875)},
                          {sRGB, 1, 1}};
    for (const Case& c : cases) {
        const Colour encoded{c.encoded, c.encoded, c.encoded};
        Colour decoded, back;
        EXPECT_EQ(S_OK, c.context.GammaToLinear(encoded.data(), decoded.data()));
        ExpectNear({c.decoded, c.decoded, c.decoded}, decoded, 1e-15);
        EXPECT_EQ(S_OK, c.context.LinearToGamma(decoded.data(), back.data()));
        ExpectNear(encoded, back, 1e-4);
    }
}

TEST(RGBContext, KnownColours) {
    using Convert = HRESULT (CRGBColorContext::*)(const double*, double*, double) const;
    // The scale goes in as the third argument. That is dScale for HSL, HSV and L*a*b*, but dOffset
    // for YUV, hence the 128 and 0.5 in those rows.
    struct Case {
        Convert convert;
        Colour in;
        double scale;
        Colour out;
        double tolerance = 1e-9;
    };
    // For 255, 0, 51 the hue is 360 - 60 * 51 / 255 = 348. Two rows go to the edge: hue 360 must
    // act as 0, and a L*a*b* colour outside sRGB must be cut to 0..255.
    const Case cases[] = {
        {&CRGBColorContext::RGBToHSL, {0, 0, 0}, 255, {-1, 0, 0}},
        {&CRGBColorContext::RGBToHSL, {255, 0, 51}, 255, {348, 1, 0.5}},
        {&CRGBColorContext::RGBToHSV, {0, 0, 0}, 255, {0, 0, 0}},
        {&CRGBColorContext::RGBToHSV, {51, 102, 51}, 255, {120, 0.5, 0.4}},
        {&CRGBColorContext::HSVToRGB, {360, 1, 1}, 255, {255, 0, 0}},
        {&CRGBColorContext::RGBToYUV, {77, 77, 77}, 128, {77, 128, 128}, 0.1},
        {&CRGBColorContext::YUVToRGB, {2, 0.5, 0.5}, 0.5, {1, 1, 1}},
        {&CRGBColorContext::RGBToLAB, {255, 255, 255}, 255, {100, 0, 0}, 0.05},
        {&CRGBColorContext::RGBToLAB, {255, 0, 0}, 255, {53.24, 80.09, 67.20}, 0.05},
        {&CRGBColorContext::LABToRGB, {50, 300, 250}, 255, {255, 0, 0}},
    };
    const CSRGBColorContext context(GammaMode::Linear);
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        Colour out;
        EXPECT_EQ(S_OK, (context.*c.convert)(c.in.data(), out.data(), c.scale));
        ExpectNear(c.out, out, c.tolerance);
    }
}

TEST(RGBContext, ColoursComeBack) {
    const CSRGBColorContext context(GammaMode::Linear);
    // The seed is fixed, so a failure comes back with the same colours on the next run.
    std::minstd_rand random(1);
    for (int i = 0; i < 1000; ++i) {
        Colour rgb, other, back;
        for (double& value : rgb) value = random() % 65536;
        context.RGBToHSL(rgb.data(), other.data(), 65535);
        context.HSLToRGB(other.data(), back.data(), 65535);
        ExpectNear(rgb, back, 1e-6);
        context.RGBToHSV(rgb.data(), other.data(), 65535);
        context.HSVToRGB(other.data(), back.data(), 65535);
        ExpectNear(rgb, back, 1e-6);
        context.RGBToLAB(rgb.data(), other.data(), 65535);
        context.LABToRGB(other.data(), back.data(), 65535);
        ExpectNear(rgb, back, 0.005 * 65535);  // the two matrices are rounded
    }
}

TEST(RGBContext, Every8BitColourSurvivesIntegerHSL) {
    const CSRGBColorContext context(GammaMode::Linear);
    int32_t changed = 0;
    for (int32_t colour = 0; colour < 1 << 24; colour += testing::kSanitized ? 17 : 1) {
        const uint8_t red = colour >> 16, green = colour >> 8 & 255, blue = colour & 255;
        int32_t H, S, L;
        uint8_t R, G, B;
        context.RGBToHSLSaturation(red, green, blue, H, S, L);
        context.HSLSaturationToRGB(H, S, L, R, G, B);
        // Differences are counted and checked once, since a failure message for each of 16777216
        // colours would drown the result.
        changed += R != red || G != green || B != blue;
    }
    EXPECT_EQ(0, changed);
    int32_t H, S, L;
    context.RGBToHSLSaturation(255, 255, 255, H, S, L);
    // Grey has a hue of 43688 here, two thirds of 65532, and not the -1 of RGBToHSL.
    EXPECT_EQ((std::array{43688, 0, 65532}), (std::array{H, S, L}));
    context.RGBToHSLSaturation(255, 0, 0, H, S, L);
    EXPECT_EQ((std::array{0, 65532, 32766}), (std::array{H, S, L}));
}

}  // namespace
}  // namespace pixora
