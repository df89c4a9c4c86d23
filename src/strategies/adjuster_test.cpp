/*
 * Checks the adjuster against tables computed from plain formulas or by a simpler search: copying,
 * composing, boundaries, curves over own and foreign memory, inversion, refused arguments and
 * refused memory. Filled makes the expected entries and TableOf copies the actual ones, so whole
 * tables can be compared. Within a test the order of steps matters, since later expectations rest
 * on entries that earlier steps left behind.
 */
#include "strategies/adjuster.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "runtime/kernel_testing.h"
#include "runtime/memory_testing.h"

namespace pixora {
namespace {

constexpr int32_t kBoundary = 65535;
using Entries = std::vector<uint32_t>;

// The copy ends at the boundary, so it gets shorter once the boundary is lowered.
Entries TableOf(const CBasicAdjuster& adjuster) {
    return {adjuster.Table().begin(), adjuster.Table().end()};
}

template <class F>
Entries Filled(F function, int32_t boundary = kBoundary) {
    Entries table(boundary + 1);
    // The functions count in 64 bits because i * i exceeds 32 signed bits near the end. Clamping
    // gives a formula such as 3 * i - 40000 a flat stretch at both ends.
    for (int32_t i = 0; i <= boundary; ++i) table[i] = std::clamp<int64_t>(function(int64_t{i}), 0, boundary);
    return table;
}

const Entries kIdentity = Filled([](int64_t i) { return i; });

TEST(Adjuster, TablesAreCopiedComposedAndReset) {
    CBasicAdjuster half, inverted;
    EXPECT_EQ(kIdentity, TableOf(half));
    EXPECT_EQ(S_OK, half.SetMappingTable(Filled([](int64_t i) { return i / 2; }).data(), kBoundary));
    EXPECT_EQ(S_OK,
              inverted.SetMappingTable(Filled([](int64_t i) { return kBoundary - i; }).data(), kBoundary));

    CBasicAdjuster merged;
    EXPECT_EQ(S_OK, merged.AddAdjuster(&half, false));
    EXPECT_EQ(S_OK, merged.AddAdjuster(&inverted, true));
    // The order shows in the result: i is halved first and inverted after that.
    EXPECT_EQ(Filled([](int64_t i) { return kBoundary - i / 2; }), TableOf(merged));
    EXPECT_EQ(S_OK, merged.SetIdentityRange(10, 5));
    EXPECT_EQ(S_OK, merged.SetIdentityRange(5, 10));
    // The reversed range changed nothing, and the second one includes both its ends. Entries 4 and
    // 11 beside it keep 65535 - 2 and 65535 - 5.
    EXPECT_EQ((Entries{65533, 5, 10, 65530}),
              (Entries{merged.Table()[4], merged.Table()[5], merged.Table()[10], merged.Table()[11]}));
    int32_t boundary = 0;
    Entries copy(65536);
    EXPECT_EQ(S_OK, merged.GetMappingTable(copy.data(), &boundary));
    EXPECT_EQ(TableOf(merged), copy);
    EXPECT_EQ(kBoundary, boundary);

    EXPECT_EQ(S_OK, merged.SetBoundary(255));
    Entries few(256);
    const CBasicAdjuster foreign(few.data(), 256, 0);
    EXPECT_EQ(S_OK, merged.AddAdjuster(&foreign, true));
    // Entry 0 was 65535, is cut to the new boundary of 255, and the other table's identity keeps
    // it there.
    EXPECT_EQ(255u, merged.Table()[0]) << "its old entry lies beyond the other table";
    EXPECT_EQ(S_OK, merged.ResetMappingTable());
    EXPECT_EQ(S_OK, merged.SetBoundary(kBoundary));
    // The reset reached only up to the boundary of that moment, so entry 256 still holds 65535 -
    // 128 = 65407.
    EXPECT_EQ((Entries{255, 65407}), (Entries{merged.Table()[255], merged.Table()[256]}));
}

TEST(Adjuster, DrawsCurvesOverOwnAndForeignTables) {
    CBasicAdjuster own(CARDINAL_STRATEGY);
    EXPECT_EQ(CARDINAL_STRATEGY, own.GetCurveStrategyType());
    EXPECT_EQ(E_FAIL, own.SetCurvePointsWithSlope({0, 255}, {0, 255}, {1., 1.}));
    EXPECT_EQ(S_OK, own.SetCurvePoints({0, 16384, kBoundary}, {0, 32768, kBoundary}));
    EXPECT_EQ(46118u, own.Table()[32768]);
    EXPECT_EQ(S_OK, own.SetCurveStrategy(C1SPLINE_STRATEGY));
    // This curve is drawn only with slopes, so plain pivots are turned down.
    EXPECT_EQ(E_NOTIMPL, own.SetCurvePoints({0, kBoundary}, {0, kBoundary}));
    EXPECT_EQ(S_OK, own.SetCurvePointsWithSlope({0, 16384, kBoundary}, {0, 32768, kBoundary}, {3, 1, 0.2}));
    EXPECT_EQ(48009u, own.Table()[32768]);
    EXPECT_EQ(8520, own.LevelAt(0.13));

    // The vector has one element more than the adjuster is told of; its 7 must survive, which
    // shows that nothing is written past the end.
    Entries table(32642, 7);
    CBasicAdjuster foreign(table.data(), 32641, CARDINAL_STRATEGY);
    EXPECT_EQ(32640, foreign.GetBoundary());
    EXPECT_EQ(32640u, table[32640]);
    EXPECT_EQ(E_INVALIDARG, foreign.SetBoundary(kBoundary)) << "the next curve would write past the end";
    // The pivots alone leave the table as it was, so entry 20 is still the identity. The temporary
    // lists behind std::data live until the call has returned.
    EXPECT_EQ(S_OK, foreign.SetCurvePivots(std::data({0, 32640}), std::data({100, 9000}), 2));
    EXPECT_EQ(20u, table[20]);
    EXPECT_EQ(S_OK, foreign.SetCurvePoints({0, 32640}, {100, 9000}));
    EXPECT_EQ((Entries{100, 9000, 7}), (Entries{table[0], table[32640], table[32641]}));
    RuleTable finished;
    EXPECT_EQ(S_OK, foreign.GetRuleTable(finished));
    // Sample 65535 lies beyond the table of 32641 entries and so gets the last entry, 9000.
    EXPECT_EQ((Entries{100, 9000, 9000}),
              (Entries{finished.entry[0], finished.entry[32640], finished.entry[65535]}));
    std::vector<int32_t> x, y;
    EXPECT_EQ(S_OK, foreign.GetCurvePoints(x, y));
    EXPECT_EQ((std::vector<int32_t>{100, 9000}), y);
}

TEST(Adjuster, InverseEqualsANaiveSearch) {
    // Flat stretches, jumps, jagged and falling parts make several steps cross one value, or none.
    // The inverse must then choose the first step or the boundary.
    const Entries tables[] = {
        kIdentity,
        Entries(65536),
        Filled([](int64_t i) { return i * i / kBoundary; }),
        Filled([](int64_t i) { return 3 * i - 40000; }),
        Filled([](int64_t i) { return i / 1000 * 1000; }),
        Filled([](int64_t i) { return i + (i * 37 % 301) - 150; }),
        Filled([](int64_t i) { return i < 20000 ? 30000 - i : i; }),
        Filled([](int64_t i) { return kBoundary - i; }),
    };
    for (const Entries& t : tables) {
        // The first step that rises over a value is found from the last one back.
        Entries expected(65536, kBoundary);
        for (int32_t i = kBoundary - 1; i >= 0; --i) {
            // A smaller i overwrites a larger one here. In the table of thousands, the step from
            // 1999 to 2000 covers the values 1000 to 1999, so all of them get 1999, while values
            // from 65000 up are never covered and keep the boundary.
            for (uint32_t v = t[i]; v < t[i + 1]; ++v) expected[v] = i;
        }
        CBasicAdjuster adjuster;
        ASSERT_EQ(S_OK, adjuster.SetMappingTable(t.data(), kBoundary));
        EXPECT_EQ(S_OK, adjuster.GetTransposeTable());
        // A plain comparison keeps the entries out of the message, which names the table by its
        // index instead.
        EXPECT_TRUE(expected == TableOf(adjuster)) << &t - tables;
    }
}

TEST(Adjuster, RefusesBadArguments) {
    CBasicAdjuster adjuster, small;
    ASSERT_EQ(S_OK, small.SetBoundary(255));
    int32_t boundary;
    // All calls run, from top to bottom, while the array is filled, before the first answer is
    // compared.
    const HRESULT answers[][2] = {
        {E_INVALIDARG, adjuster.SetBoundary(65536)},
        {E_INVALIDARG, adjuster.SetBoundary(-1)},
        {E_INVALIDARG, adjuster.SetIdentityRange(0, 65536)},
        {E_INVALIDARG, adjuster.SetIdentityRange(-1, 5)},
        {E_INVALIDARG, adjuster.AddAdjuster(&small, false)},
        {E_POINTER, adjuster.AddAdjuster(nullptr, true)},
        {E_FAIL, small.SetMappingTable(kIdentity.data(), kBoundary)},
        {E_POINTER, small.SetMappingTable(nullptr, 255)},
        {E_POINTER, adjuster.GetMappingTable(nullptr, &boundary)},
    };
    // The number printed is twice the row's index, because it counts single HRESULTs and a row
    // holds two.
    for (const auto& [expected, answer] : answers) EXPECT_EQ(expected, answer) << &expected - answers[0];
    RuleTable table;
    ASSERT_EQ(S_OK, small.SetBoundary(0));
    // A boundary of 0 can be set, but no rule table can be made from it.
    EXPECT_EQ(E_FAIL, small.GetRuleTable(table));
    // None of the refused calls may have touched the table.
    EXPECT_EQ(kIdentity, TableOf(adjuster));
}

TEST(Adjuster, IsWholeOrNotAtAllWithoutMemory) {
    testing::RefuseEachAllocation([](testing::Refusal& refusal) {
        std::optional<CBasicAdjuster> made;
        if (FAILED(refusal.During([&] { return made.emplace(BEZIER_STRATEGY), S_OK; }))) return;
        // A constructor that succeeds must not have swallowed a refused allocation; one that fails
        // has to report it.
        EXPECT_FALSE(refusal.Happened());
    });

    CBasicAdjuster adjuster;
    // The adjuster already has its table, so the refusal strikes the scratch memory for the
    // inverse, and the entries must still be the identity.
    platform::FailPagesAfter(0);
    EXPECT_EQ(E_OUTOFMEMORY, adjuster.GetTransposeTable());
    EXPECT_EQ(kIdentity, TableOf(adjuster));
}

}  // namespace
}  // namespace pixora
