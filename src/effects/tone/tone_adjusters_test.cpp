/*
 * Checks the tables that the slider adjusters draw, mostly through Drawn, which runs one setter on
 * a fresh adjuster and hands back a copy of its table. Some cases compare that copy with reference
 * samples or with pivots given as fractions of the boundary; others expect the identity at zero or
 * a blend of two fitted tables. ExpectRefusals covers the failing calls and keeps one adjuster
 * through all of them, so a single look at the table at the end shows whether a refusal changed
 * it.
 */
#include "effects/tone/tone_adjusters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace pixora {
namespace {

using Entries = std::vector<uint32_t>;

// The adjuster's class is deduced from the pointer to its setter. Boundary and strategy go in
// first because the setter draws with whatever is set when it runs. The entries are copied out
// because the adjuster dies on return.
template <class Adjuster>
Entries Drawn(HRESULT (Adjuster::*set)(double), double amount, int32_t strategy = C1SPLINE_STRATEGY,
              int32_t boundary = 65535) {
    Adjuster adjuster;
    EXPECT_EQ(S_OK, adjuster.SetBoundary(boundary));
    EXPECT_EQ(S_OK, adjuster.SetCurveStrategy(strategy));
    EXPECT_EQ(S_OK, (adjuster.*set)(amount)) << amount;
    return {adjuster.Table().begin(), adjuster.Table().end()};
}

Entries Identity(int32_t boundary = 65535) {
    // The boundary is the highest level, not the size: 255 gives 256 entries.
    Entries table(boundary + 1);
    std::iota(table.begin(), table.end(), 0u);
    return table;
}

constexpr auto kBlack = &CBlackPointAdjuster::SetBlackPoint;
constexpr auto kWhite = &CWhitePointAdjuster::SetWhitePoint;
constexpr auto kBrightness = &CBrightnessAdjuster::SetBrightness;
constexpr auto kBrightnessMask = &CBrightnessAdjuster::SetBrightnessMask;
constexpr auto kContrast = &CContrastAdjuster::SetContrast;
constexpr auto kContrastMask = &CContrastAdjuster::SetContrastMask;
// This setter and the brush's share the name SetExposure; the class in the pointer decides which
// adjuster Drawn creates and which range applies.
constexpr auto kExposure = &CExposureAdjuster::SetExposure;
constexpr auto kDodgeBurn = &CDodgeBurnExposureAdjuster::SetExposure;
constexpr auto kDodgeBurnSaturation = &CDodgeBurnSaturationAdjuster::SetSaturation;

// At least one sample between any two pivots. Computed apart from the engine.
TEST(ToneAdjusters, SplinesHaveTheirShapes) {
    constexpr uint32_t kSamples[] = {1000, 6000, 16000, 30000, 45000, 58000, 63000};
    const struct {
        Entries table, expected;
    } cases[] = {
        {Drawn(kBlack, 60), {0, 369, 6687, 22200, 40493, 56346, 62444}},
        {Drawn(kBlack, -60), {1377, 7864, 19072, 32705, 46229, 58146, 63002}},
        {Drawn(kWhite, 60), {1191, 7133, 19301, 36797, 54733, 65535, 65535}},
        {Drawn(kWhite, -60), {993, 5573, 14365, 25816, 38246, 51762, 60872}},
        {Drawn(kBrightness, 60), {2709, 17169, 38169, 53209, 58998, 63205, 64766}},
        {Drawn(kBrightness, -60), {384, 2173, 5493, 10867, 20105, 41338, 57069}},
        {Drawn(kBrightnessMask, 220), {17835, 55294, 61910, 63662, 64143, 64642, 65103}},
        {Drawn(kBrightnessMask, -220), {80, 359, 731, 1370, 3582, 9811, 23333}},
        {Drawn(kContrast, 60), {576, 4804, 16495, 34607, 50780, 61060, 64154}},
        {Drawn(kContrast, -60), {1416, 7190, 15506, 25492, 39223, 54946, 61848}},
        {Drawn(kContrastMask, 220), {381, 1696, 17270, 41928, 58814, 62893, 64428}},
        {Drawn(kContrastMask, -220), {2141, 10504, 14718, 18826, 30204, 50276, 60107}},
        {Drawn(kExposure, 3), {3103, 18783, 46434, 64680, 65535, 65535, 65535}},
        {Drawn(kExposure, -3), {454, 2605, 7042, 15191, 26057, 41474, 55793}},
        {Drawn(kDodgeBurn, 3), {7249, 23939, 33585, 43794, 53519, 61353, 64161}},
        {Drawn(kDodgeBurn, 9), {23554, 47713, 52649, 57002, 61071, 64134, 65099}},
        {Drawn(kDodgeBurn, -3), {409, 2312, 6228, 14276, 26667, 47013, 58476}},
        {Drawn(kDodgeBurn, -9), {81, 382, 1091, 3959, 8225, 17864, 26837}},
        {Drawn(kDodgeBurnSaturation, 3, C1SPLINE_STRATEGY, 32640),
         {1759, 11059, 21073, 26123, 29617, 31655, 32334}},
        {Drawn(kDodgeBurnSaturation, 9, C1SPLINE_STRATEGY, 32640),
         {6085, 24464, 28698, 31681, 32070, 32257, 32435}},
        {Drawn(kDodgeBurnSaturation, -3, C1SPLINE_STRATEGY, 32640),
         {239, 1414, 3789, 7412, 11564, 15630, 21772}},
        {Drawn(kDodgeBurnSaturation, -9, C1SPLINE_STRATEGY, 32640), {85, 494, 1330, 2719, 4407, 6329, 11980}},
    };
    for (const auto& [table, expected] : cases) {
        for (size_t i = 0; i < expected.size(); ++i) {
            // Positions are meant for a boundary of 65535. The saturation cases are drawn on
            // 32640, so theirs are halved: 45000 reads entry 22500. Only the table's size tells
            // the two apart, so a case on 255 would be halved too and read past its end.
            const uint32_t sample = kSamples[i] / (table.size() == 65536 ? 1 : 2);
            EXPECT_NEAR(expected[i], table[sample], 1) << "case " << &expected - &cases[0].expected;
        }
    }
}

TEST(ToneAdjusters, OtherCurvesPassTheirPivots) {
    const struct {
        Entries table;
        // Opposite amounts often swap x and y: contrast 50 sends 0.75 to 0.8, and -50 sends 0.8 to
        // 0.75. With the line, exposure 2 doubles 0.3 to 0.6 and -2 halves 0.6 to 0.3.
        double x, y;  // fractions of the boundary
    } cases[] = {
        {Drawn(kBlack, 100, CARDINAL_STRATEGY), 0.3, 0},
        {Drawn(kBlack, 100, CARDINAL_STRATEGY), 0.55, 0.45},
        {Drawn(kBlack, -100, CARDINAL_STRATEGY), 0.45, 0.55},
        {Drawn(kBrightness, 40, LAGRANGE_STRATEGY), 0.5, 0.65},
        {Drawn(kBrightness, -40, LAGRANGE_STRATEGY), 0.5, 0.35},
        {Drawn(kBrightness, 40, CARDINAL_STRATEGY), 0.44, 0.62},
        {Drawn(kBrightness, -40, CARDINAL_STRATEGY), 0.62, 0.44},
        {Drawn(kContrast, 50, LAGRANGE_STRATEGY), 0.75, 0.8},
        {Drawn(kContrast, -50, LAGRANGE_STRATEGY), 0.8, 0.75},
        {Drawn(kContrast, -50, LAGRANGE_STRATEGY), 0.2, 0.25},
        {Drawn(kExposure, 3, BEZIER_STRATEGY), 30000.0 / 65535, 55795.0 / 65535},
        {Drawn(kExposure, -3, BEZIER_STRATEGY), 30000.0 / 65535, 13944.0 / 65535},
        {Drawn(kExposure, 4, LAGRANGE_STRATEGY), 0.2, 0.5},
        {Drawn(kExposure, 4, CARDINAL_STRATEGY), 0.4, 1},
        {Drawn(kExposure, -4, CARDINAL_STRATEGY), 0.95, 0.47},
        {Drawn(kExposure, -4, CARDINAL_STRATEGY), 1, 0.8},
        {Drawn(kExposure, 2, LINE_STRATEGY, 255), 128.0 / 255, 1},
        {Drawn(kExposure, 2, LINE_STRATEGY), 0.3, 0.6},
        {Drawn(kExposure, -2, LINE_STRATEGY), 0.6, 0.3},
    };
    for (const auto& [table, x, y] : cases) {
        const double boundary = static_cast<double>(table.size()) - 1;
        // x is rounded to an index and the table holds whole levels, so the slack covers both:
        // 0.55 of 65535 is 36044.25 and reads entry 36044, where 0.45 expects 29490.75.
        EXPECT_NEAR(y * boundary, table[std::lround(x * boundary)], 1.5) << "case " << &x - &cases[0].x;
    }
}

TEST(ToneAdjusters, ZeroIsTheIdentity) {
    for (const int32_t strategy :
         {BEZIER_STRATEGY, LAGRANGE_STRATEGY, CARDINAL_STRATEGY, LINE_STRATEGY, C1SPLINE_STRATEGY}) {
        // Compared without slack, so a curve that is off by even one level at zero fails.
        EXPECT_EQ(Identity(), Drawn(kExposure, 0, strategy)) << strategy;
    }
    for (const int32_t boundary : {255, 65535}) {
        EXPECT_EQ(Identity(boundary), Drawn(kBlack, 0, CARDINAL_STRATEGY, boundary));
        EXPECT_EQ(Identity(boundary), Drawn(kBrightness, 0, CARDINAL_STRATEGY, boundary));
    }
    EXPECT_EQ(Identity(), Drawn(kBlack, 0));
    EXPECT_EQ(Identity(), Drawn(kWhite, 0));
    EXPECT_EQ(Identity(), Drawn(kBrightness, 0));
    EXPECT_EQ(Identity(), Drawn(kContrast, 0));
    EXPECT_EQ(Identity(), Drawn(kDodgeBurn, 0));
    EXPECT_EQ(Identity(), Drawn(kDodgeBurnSaturation, 0));
}

// With 8 bits the last two pivots of a weak white point are one.
TEST(ToneAdjusters, AWeakWhitePointKeepsTheLightsOf8Bits) {
    for (const double amount : {0.5, 1.0, 2.0, 3.0}) {
        const Entries table = Drawn(kWhite, amount, C1SPLINE_STRATEGY, 255);
        for (uint32_t i = 0; i < 256; ++i) EXPECT_NEAR(i, table[i], 2) << amount;
    }
}

TEST(ToneAdjusters, FittedTablesAreBlended) {
    constexpr auto kBlack8 = &CBlackPointAdjuster8::SetBlackPoint;
    constexpr auto kWhite8 = &CWhitePointAdjuster8::SetWhitePoint;
    constexpr auto kExposure8 = &CExposureAdjuster8::SetExposure;
    for (const int32_t boundary : {255, 65535}) {
        EXPECT_EQ(Identity(boundary), Drawn(kBlack8, 0, CARDINAL_STRATEGY, boundary));
        const Entries weak = Drawn(kBlack8, -80, CARDINAL_STRATEGY, boundary);
        const Entries strong = Drawn(kBlack8, -100, CARDINAL_STRATEGY, boundary);
        const Entries between = Drawn(kBlack8, -90, CARDINAL_STRATEGY, boundary);
        // -90 lies halfway between -80 and -100, so each entry is the mean of the two, with halves
        // rounded up: 10 and 13 give (10 + 13 + 1) / 2 = 12. ASSERT stops at the first wrong entry
        // instead of reporting up to 65536 of them.
        for (int32_t i = 0; i <= boundary; ++i) ASSERT_EQ((weak[i] + strong[i] + 1) / 2, between[i]) << i;
    }
    const Entries white = Drawn(kWhite8, 100);
    // If the smallest entry of the tail is the maximum, all entries from 42598 on are.
    EXPECT_EQ(65535u, *std::min_element(white.begin() + 42598, white.end()));
    const Entries two = Drawn(kExposure8, 2), three = Drawn(kExposure8, 3), between = Drawn(kExposure8, 2.25);
    // 2.25 is a quarter of the way from 2 to 3, hence the weights. Rounding to a whole level costs
    // at most the 0.5 allowed.
    EXPECT_NEAR(two[5000] * 0.75 + three[5000] * 0.25, between[5000], 0.5);
}

template <class Adjuster>
void ExpectRefusals(HRESULT (Adjuster::*set)(double), double limit, std::initializer_list<int32_t> others) {
    Adjuster adjuster;
    // One percent past either end, so 101 for a limit of 100. NaN is included because comparisons
    // with it are false, so a check that only asks whether the amount is too low or too high would
    // let it through. This loop runs on the constructor's strategy, which for the brightness mask
    // is one without a shape, so the range has to be checked before the strategy.
    for (const double amount : {-limit * 1.01, limit * 1.01, std::nan("")}) {
        EXPECT_EQ(E_INVALIDARG, (adjuster.*set)(amount)) << amount;
    }
    for (const int32_t strategy : others) {
        EXPECT_EQ(S_OK, adjuster.SetCurveStrategy(strategy));
        // The limit itself is in range, so only the strategy can be the reason for a refusal.
        EXPECT_EQ(E_NOTIMPL, (adjuster.*set)(limit)) << strategy;
    }
    // A new adjuster holds the identity on 65535, so anything a refused call wrote shows up here.
    EXPECT_EQ(Identity(), Entries(adjuster.Table().begin(), adjuster.Table().end()));
}

TEST(ToneAdjusters, RefuseWhatTheyHaveNoShapeFor) {
    ExpectRefusals(kBlack, 100, {LAGRANGE_STRATEGY});
    ExpectRefusals(kWhite, 100, {CARDINAL_STRATEGY});
    ExpectRefusals(kBrightness, 100, {LINE_STRATEGY});
    ExpectRefusals(kBrightnessMask, 300, {LAGRANGE_STRATEGY, CARDINAL_STRATEGY});
    ExpectRefusals(kContrast, 100, {CARDINAL_STRATEGY});
    ExpectRefusals(kContrastMask, 300, {LAGRANGE_STRATEGY});
    ExpectRefusals(kExposure, 5, {CUBICSPLINE_STRATEGY});
    ExpectRefusals(kDodgeBurn, 12, {CARDINAL_STRATEGY});
    ExpectRefusals(kDodgeBurnSaturation, 12, {CARDINAL_STRATEGY});
    // The fitted adjusters need no strategy; the empty list skips that half of the checks.
    ExpectRefusals(&CBlackPointAdjuster8::SetBlackPoint, 100, {});
    ExpectRefusals(&CWhitePointAdjuster8::SetWhitePoint, 100, {});
    ExpectRefusals(&CExposureAdjuster8::SetExposure, 5, {});
}

}  // namespace
}  // namespace pixora
