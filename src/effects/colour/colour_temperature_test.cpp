/*
 * Checks the light conversions against known values, against each other and at their limits, and
 * then the path from a picked sRGB colour to a matrix. One constant engine serves all the tests.
 * Round trips are compared in reciprocal temperature, where the table's interpolation is linear,
 * so one tolerance suits warm and cold lights alike.
 */
#include "effects/colour/colour_temperature.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "effects/colour/white_balance.h"

namespace pixora {
namespace {

const CColorTemperature kEngine;

TEST(ColourTemperature, KnownLights) {
    // Each row is a temperature and then its X, Y and Z. The references have four decimals, hence
    // a tolerance just above half of the last one.
    const double lights[][4] = {
        {6500, 0.9686, 1, 1.1211}, {5000, 0.9812, 1, 0.8630}, {3000, 1.0802, 1, 0.3940}};
    for (const auto& light : lights) {
        double XYZ[3];
        ASSERT_EQ(S_OK, kEngine.m_fnCorColorTemptoXYZLocus(light[0], 0, XYZ));
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(light[i + 1], XYZ[i], 6e-5) << light[0];
    }
}

// The way there uses cubics and the way back a table, so this finds a wrong entry in either.
TEST(ColourTemperature, ThereAndBack) {
    for (double r = 1 / 2100.0; r > 1 / 40000.0; r -= 5e-6) {
        // Green stops at 30 because the way there caps v: at 2100 K a tint of 100 would already be
        // cut and could not come back.
        for (const double tint : {-250.0, -40.0, 0.0, 30.0}) {
            double XYZ[3], T = 0, back = 0;
            ASSERT_EQ(S_OK, kEngine.m_fnCorColorTemptoXYZLocus(1 / r, tint, XYZ));
            ASSERT_EQ(S_OK, kEngine.m_fnXYZtoCorColorTempLocus(XYZ, &T, &back));
            // In millionths of a reciprocal kelvin; 2 of them are about 50 K at 5000 K.
            EXPECT_NEAR(r * 1e6, 1e6 / T, 2) << 1 / r << " K, tint " << tint;
            EXPECT_NEAR(tint, back, 3) << 1 / r << " K";

            // A tint of the other pair: thousandths of the way to where the lines cross.
            ASSERT_EQ(S_OK, kEngine.m_fnCorColorTemptoXYZ(1 / r, tint / 1000, XYZ));
            ASSERT_EQ(S_OK, kEngine.m_fnXYZtoCorColorTemp(XYZ, &T, &back));
            EXPECT_NEAR(r * 1e6, 1e6 / T, 2) << 1 / r << " K, tint " << tint;
            EXPECT_NEAR(tint / 1000, back, 0.01) << 1 / r << " K";
        }
    }
}

TEST(ColourTemperature, EndsOfTheScale) {
    constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
    // The sevens show at the end that refused calls have written nothing.
    double XYZ[3] = {7, 7, 7}, T = 7, tint = 7;
    for (const double outside : {0.0, 1666.0, 50001.0, kNaN}) {
        EXPECT_EQ(E_INVALIDARG, kEngine.m_fnCorColorTemptoXYZLocus(outside, 0, XYZ)) << outside;
    }
    const double black[3] = {}, nothing[] = {kNaN, 1, 1};
    EXPECT_EQ(E_INVALIDARG, kEngine.m_fnXYZtoCorColorTempLocus(black, &T, &tint));
    EXPECT_EQ(E_INVALIDARG, kEngine.m_fnXYZtoCorColorTemp(black, &T, &tint));
    EXPECT_EQ(E_INVALIDARG, kEngine.GetWhitePointValue(nothing, &T, &tint));
    EXPECT_EQ(E_POINTER, kEngine.GetWhitePointValue(nullptr, &T, &tint));
    EXPECT_EQ(7, XYZ[0]);
    EXPECT_EQ(7, T);
    EXPECT_EQ(7, tint);

    // Both lie beyond the table, one on each side, so the results are the exact limits and can be
    // compared without a tolerance.
    const double blue[] = {0.2, 0.1, 1}, red[] = {1, 0.4, 0};
    EXPECT_EQ(S_OK, kEngine.GetWhitePointValue(blue, &T, &tint));
    EXPECT_EQ(std::pair(50000.0, 0.0), std::pair(T, tint));
    EXPECT_EQ(S_OK, kEngine.GetWhitePointValue(red, &T, &tint));
    EXPECT_EQ(std::pair(2000.0, 0.0), std::pair(T, tint));
}

// An sRGB picture has its white at 6504 K.
TEST(ColourTemperature, SRGB) {
    const double grey[] = {90, 90, 90}, warm[] = {200, 180, 150}, black[3] = {};
    double greyT = 0, T = 0, tint = 0;
    ASSERT_EQ(S_OK, kEngine.GetDropperWhiteBalance(grey, &greyT, &tint, 255));
    EXPECT_NEAR(6504, greyT, 15);
    ASSERT_EQ(S_OK, kEngine.GetDropperWhiteBalance(warm, &T, &tint, 255));

    // Asked for as the wanted light, it turns the picked colour grey.
    CWhiteBalanceSetting setting;
    setting.nTemperature = static_cast<int32_t>(std::lround(T));
    // m_fnDumpTransform divides the tint by 1000 again.
    setting.nTint = static_cast<int32_t>(std::lround(tint * 1000));
    double transform[9], linear[3], balanced[3];
    ASSERT_EQ(S_OK, kEngine.m_fnDumpTransform(setting, transform));
    // The power branch of the sRGB curve is enough, since the smallest channel, 150 / 255 = 0.59,
    // lies far above the linear part.
    for (int i = 0; i < 3; ++i) linear[i] = std::pow((warm[i] / 255 + 0.055) / 1.055, 2.4);
    CColorTemperatureBase::m_fnTransformVector(transform, linear, balanced);
    EXPECT_NEAR(balanced[1], balanced[0], 0.01 * balanced[1]);
    EXPECT_NEAR(balanced[1], balanced[2], 0.01 * balanced[1]);

    T = 7;
    EXPECT_EQ(E_INVALIDARG, kEngine.GetDropperWhiteBalance(black, &T, &tint, 255));
    // A boundary of 0 makes the colour count as black.
    EXPECT_EQ(E_INVALIDARG, kEngine.GetDropperWhiteBalance(warm, &T, &tint, 0));
    EXPECT_EQ(7, T);
}

}  // namespace
}  // namespace pixora
