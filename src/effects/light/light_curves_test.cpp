/*
 * Checks the tone curves by the tables that the setters draw. DrawFor builds a fresh adjuster for
 * one call, picks boundary and curve strategy before the setter runs, expects S_OK and hands back
 * the table, so no state passes from one curve to the next. The tables are compared with known
 * values, tested for order and bounds, or matched with the straight line. The refusal test keeps
 * four adjusters alive over several calls instead, since it asks what a failed call leaves behind.
 */
#include "effects/light/light_curves.h"

#include <functional>
#include <ranges>

#include "effects/light/light_testing.h"

namespace pixora {
namespace {

using Table = std::vector<uint32_t>;

const LightInfoResult kInfo = testing::EvenLightInfo();
// Points into kInfo, so it must stay declared after it and holds only as long as kInfo does.
const uint32_t* const kEven = kInfo.pnLumiDistribution.data();

// Takes start, valley, end, but fills the struct in the order start, end, valley. The ratios are
// the running shares of an even spread over 256 bins: bin 60 gives 61 / 256, about 0.238.
LightInfoValley Valley(int32_t nStart, int32_t nValley, int32_t nEnd) {
    return {nStart, nEnd, nValley, (nStart + 1) / 256.0, (nEnd + 1) / 256.0, (nValley + 1) / 256.0};
}
const LightInfoValley kValleys[] = {Valley(10, 60, 110), Valley(110, 180, 240)};

// Parameters come from the setter and Arguments from the call, deduced apart, so that an int
// amount can convert to the setter's double. The table is copied because the adjuster ends with
// the function.
template <class Adjuster, class... Parameters, class... Arguments>
Table DrawFor(int32_t nBoundary, HRESULT (Adjuster::*set)(Parameters...), Arguments... arguments) {
    Adjuster adjuster;
    adjuster.SetBoundary(nBoundary);
    adjuster.SetCurveStrategy(C1SPLINE_STRATEGY);
    EXPECT_EQ((adjuster.*set)(arguments...), S_OK);
    return {adjuster.Table().begin(), adjuster.Table().end()};
}

Table Draw(auto set, auto... arguments) {
    return DrawFor(65535, set, arguments...);
}

TEST(LightCurves, HaveTheirKnownValues) {
    const auto v8 = [](auto set, double amount) { return Draw(set, amount, kEven, 256, Valleys{}); };
    const auto v4 = [](auto set, size_t valleys) {
        return Draw(set, 50, 100, 60000, kEven, 256, Valleys(kValleys, valleys));
    };
    // Each row holds a table and its expected outputs for the inputs 2000, 10000 and 50000. A
    // straight line would give these same numbers back, so 12440 in the first row means that input
    // 10000 was raised by 2440.
    const std::pair<Table, std::array<double, 3>> cases[] = {
        {v8(&CFillLightAdjuster8::SetFillLight, 50), {3307, 12440, 50440}},
        {v8(&CFillLightAdjuster8::SetFillLight, -50), {818, 6878, 49119}},
        {v8(&CRecoveryAdjuster8::SetRecovery, 50), {1913, 9569, 40233}},
        {v8(&CRecoveryAdjuster8::SetRecovery, -50), {2095, 10478, 59715}},
        {v4(&CFillLightAdjuster::SetFillLightFromHistogram, 0), {2262, 10058, 50000}},
        {v4(&CFillLightAdjuster::SetFillLightFromHistogram, 1), {2010, 10001, 50000}},
        {v4(&CFillLightAdjuster::SetFillLightFromHistogram, 2), {2029, 10000, 50000}},
        {v4(&CRecoveryAdjuster::SetRecoveryFromHistogram, 0), {2000, 10000, 45842}},
        {v4(&CRecoveryAdjuster::SetRecoveryFromHistogram, 1), {1260, 3634, 13637}},
        {v4(&CRecoveryAdjuster::SetRecoveryFromHistogram, 2), {2000, 9802, 33388}},
        {Draw(&CFillLightAdjuster::SetFillLight, 50, 5000, 60000), {11449, 25600, 57243}},
        {Draw(&CRecoveryAdjuster::SetRecovery, 50), {2078, 10907, 41308}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        EXPECT_NEAR(row.first[2000], row.second[0], 2);
        EXPECT_NEAR(row.first[10000], row.second[1], 2);
        EXPECT_NEAR(row.first[50000], row.second[2], 2);
    }
}

TEST(LightCurves, Version8RisesWithinTheBoundaryForEveryReferenceLevel) {
    for (const auto& [nBoundary, nBins, step] : {std::array{65535, 256, 51}, std::array{255, 255, 1}}) {
        for (int32_t median = 0; median < nBins; median += step) {
            // All pixels lie in the one bin median: the running count is 0 below it and 1000 from
            // it on, so a share of one half is first exceeded there.
            Table distribution(nBins);
            std::fill(distribution.begin() + median, distribution.end(), 1000);
            for (const double amount : {-100, -35, 0, 35, 100}) {
                const auto draw = [&](auto set) {
                    return DrawFor(nBoundary, set, amount, distribution.data(), nBins, Valleys{});
                };
                for (const Table& table :
                     {draw(&CFillLightAdjuster8::SetFillLight), draw(&CRecoveryAdjuster8::SetRecovery)}) {
                    SCOPED_TRACE(::testing::Message()
                                 << nBoundary << ", median " << median << ", " << amount);
                    ASSERT_TRUE(std::ranges::is_sorted(table));
                    ASSERT_LE(table.back(), static_cast<uint32_t>(nBoundary));
                    if (amount == 0) {
                        ASSERT_TRUE(std::ranges::equal(table, std::views::iota(0u, nBoundary + 1u)));
                    }
                }
            }
        }
    }
}

TEST(LightCurves, StayCurvesForExtremePictures) {
    const Table dark = Draw(&CFillLightAdjuster::SetFillLight, -100, 500, 60000);
    EXPECT_TRUE(std::ranges::is_sorted(dark) && dark.back() == 65535);
    // Start and end are the same level, which leaves no range to bend: the call succeeds and the
    // table stays straight even at 80.
    const Table oneGrey =
        Draw(&CFillLightAdjuster::SetFillLightFromHistogram, 80, 30000, 30000, kEven, 256, Valleys{});
    EXPECT_TRUE(std::ranges::equal(oneGrey, std::views::iota(0u, 65536u)));

    // The anchors round to the bin behind the last one.
    const Table distribution(kEven, kEven + 256);
    EXPECT_EQ(Draw(&CRecoveryAdjuster::SetRecoveryFromHistogram, 80, 65400, 65535, distribution.data(), 256,
                   Valleys{})[1000],
              1000u);
}

TEST(LightCurves, RefuseAndKeepTheirTable) {
    CFillLightAdjuster fillLight;
    CRecoveryAdjuster recovery;
    CFillLightAdjuster8 fillLight8;
    CRecoveryAdjuster8 recovery8;
    const std::function<HRESULT(double, const uint32_t*)> setters[] = {
        [&](double v, auto* d) { return fillLight.SetFillLightFromHistogram(v, 100, 60000, d, 256, {}); },
        [&](double v, auto* d) { return recovery.SetRecoveryFromHistogram(v, 100, 60000, d, 256, {}); },
        [&](double v, auto* d) { return fillLight8.SetFillLight(v, d, 256, {}); },
        [&](double v, auto* d) { return recovery8.SetRecovery(v, d, 256, {}); }};
    for (const auto& set : setters) {
        // The amount is tested first, then the pointer, then the curve strategy: -101 with null
        // gives E_INVALIDARG, and 50 with null gives E_POINTER even on the version 8 adjusters,
        // which are still on the cardinal spline.
        EXPECT_EQ(set(101, kEven), E_INVALIDARG);
        EXPECT_EQ(set(-101, nullptr), E_INVALIDARG);
        EXPECT_EQ(set(50, nullptr), E_POINTER);
    }
    EXPECT_EQ(fillLight.SetFillLight(101, 5000, 60000), E_INVALIDARG);
    EXPECT_EQ(recovery.SetRecovery(101), E_INVALIDARG);
    EXPECT_EQ(setters[2](50, kEven), E_NOTIMPL);  // with the cardinal spline
    EXPECT_EQ(setters[3](50, kEven), E_NOTIMPL);
    // No call above succeeded, so each table must still be the straight line it had from the
    // start.
    for (const auto table : {fillLight.Table(), recovery.Table(), fillLight8.Table(), recovery8.Table()}) {
        EXPECT_TRUE(std::ranges::equal(table, std::views::iota(0u, 65536u)));
    }
}

}  // namespace
}  // namespace pixora
