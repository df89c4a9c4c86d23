/*
 * Tests how a region is cut into parts, how the parts run on the pool, and what the lookup,
 * polynomial and copy kernels write. Kernel results are compared with a naive loop, with each
 * other across the ways of running, or with the source after a round trip. Small part functions
 * that count calls or rows show how many parts ran and which part got which rows. The remaining
 * cases cover empty regions, parts that start parts of their own, and exceptions.
 */
#include "runtime/region_kernel.h"

#include <gtest/gtest.h>

#include <atomic>
#include <climits>
#include <new>
#include <thread>
#include <tuple>
#include <vector>

#include "runtime/copy_plane.h"
#include "runtime/kernel_testing.h"
#include "runtime/saturate.h"

#define PIXORA_INL "runtime/kernel_test.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

using testing::GuardedPlane;
using AcceleratorLookup = RegionKernel<Split::Rows, INSTRUCTION_SETS(Lookup)>;
using AcceleratorPolynomial = RegionKernel<Split::Columns4, INSTRUCTION_SETS(Polynomial<uint16_t>)>;

// The factor is odd, so modulo 65536 each value occurs once and no two inputs share an output.
// table[0] is 17, table[1] is 40520, and table[2] is 81023 - 65536 = 15487.
std::vector<uint16_t> ScramblingTable() {
    std::vector<uint16_t> table(65536);
    for (uint32_t i = 0; i < table.size(); ++i) table[i] = static_cast<uint16_t>(i * 40503u + 17);
    return table;
}

void ExpectLookupRight(int32_t width, int32_t height) {
    SCOPED_TRACE(::testing::Message() << width << " x " << height);
    const auto table = ScramblingTable();
    const auto source = GuardedPlane<uint16_t>(width, height, 4, 3).FillWithNoise();
    GuardedPlane<uint16_t> expected(width, height, 4, 9);
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t i = 0; i < width * 4; ++i) expected.View().Row(y)[i] = table[source.View().Row(y)[i]];
    }
    // The lambda hands back only whether the pixels matched. The run after it requires the match
    // itself, so the test does not rest on agreement alone.
    testing::ExpectSameInEveryWay([&] {
        GuardedPlane<uint16_t> result(width, height, 4, 9);
        EXPECT_EQ(S_OK, AcceleratorLookup::Run(source.View(), result.View(), table));
        return result == expected;
    });
    GuardedPlane<uint16_t> result(width, height, 4, 9);
    EXPECT_EQ(S_OK, AcceleratorLookup::Run(source.View(), result.View(), table));
    EXPECT_TRUE(result == expected);
}

TEST(RegionKernel, LookupEqualsNaiveLoopInEveryWay) {
    ExpectLookupRight(testing::PictureSide(6000), testing::PictureSide(4000));
    // Rows of 0 to 68 values in steps of four, so short rows and leftovers after a vector loop are
    // covered. Width 0 has to succeed as well.
    for (int32_t width = 0; width <= 17; ++width) ExpectLookupRight(width, 5);
}

// There is no outside reference here: the runs are only compared with each other. A width of 1001
// is not a multiple of four, so leftover columns take part.
TEST(RegionKernel, InstructionSetsGiveTheSameBytesForFloats) {
    const auto source = GuardedPlane<uint16_t>(1001, 67).FillWithNoise();
    testing::ExpectSameInEveryWay([&] {
        GuardedPlane<uint16_t> result(1001, 67);
        EXPECT_EQ(S_OK, AcceleratorPolynomial::Run(source.View(), result.View(), 1.2f));
        return result;
    });
}

TEST(RegionKernel, SplitsRowsAndColumnGroups) {
    struct Case {
        decltype(&SplitRows) split;
        MVRECT region;
        int32_t count;
        std::vector<MVRECT> parts;
    };
    // Ten rows in four parts give 3, 3, 2 and 2, the earlier parts taking the surplus. Columns are
    // dealt out in groups of four: 100 columns are 25 groups, so three parts get 36, 32 and 32.
    // With 10 columns in eight parts, the two whole groups go to the first two parts and the last
    // part takes the 2 columns left over. With fewer rows or columns than parts, part 0 takes the
    // whole region and the others are empty.
    const Case cases[] = {
        {SplitRows, {7, 5, 9, 15}, 4, {{7, 5, 9, 8}, {7, 8, 9, 11}, {7, 11, 9, 13}, {7, 13, 9, 15}}},
        {SplitRows, {0, 0, 9, 2}, 3, {{0, 0, 9, 2}, {}, {}}},
        {SplitColumns4, {3, 1, 103, 2}, 3, {{3, 1, 39, 2}, {39, 1, 71, 2}, {71, 1, 103, 2}}},
        {SplitColumns4,
         {0, 0, 10, 1},
         8,
         {{0, 0, 4, 1},
          {4, 0, 8, 1},
          {8, 0, 8, 1},
          {8, 0, 8, 1},
          {8, 0, 8, 1},
          {8, 0, 8, 1},
          {8, 0, 8, 1},
          {8, 0, 10, 1}}},
        {SplitColumns4, {0, 0, 5, 1}, 6, {{0, 0, 5, 1}, {}, {}, {}, {}, {}}},
    };
    for (const Case& c : cases) {
        for (int32_t i = 0; i < c.count; ++i) EXPECT_EQ(c.parts[i], c.split(c.region, i, c.count)) << i;
    }
}

// Each part adds to the slot of its own index only, so plain integers do without a lock. A part
// count that differs from the number of slots comes back as E_FAIL.
HRESULT CountPart(const RegionPart& part, Plane<const int>, Plane<int>, const std::vector<int32_t*>& slots) {
    *slots[part.index] += part.destination.Height();
    return part.count == static_cast<int32_t>(slots.size()) ? S_OK : E_FAIL;
}

TEST(RegionKernel, MakesTheAskedNumberOfPartsAndSkipsEmptyRegions) {
    using Kernel = RegionKernel<Split::Rows, OneInstructionSet<&CountPart>>;
    std::vector<int32_t> rows(5);
    std::vector<int32_t*> slots;
    for (int32_t& slot : rows) slots.push_back(&slot);
    int pixels[100] = {};
    const Plane<int> plane{pixels, 10, 10, 10};
    EXPECT_EQ(S_OK, Kernel::Run(plane, plane, slots, {.destination = MVRECT{0, 2, 10, 9}, .parts = 5}));
    // Rows 2 to 8 are seven rows, so five parts get 2, 2, 1, 1 and 1.
    EXPECT_EQ((std::vector<int32_t>{2, 2, 1, 1, 1}), rows);
    // Left and right are both 4, so the region is empty. The slots add up over runs, so unchanged
    // sums show that no part ran.
    EXPECT_EQ(S_OK, Kernel::Run(plane, plane, slots, {.source = MVRECT{4, 0, 4, 9}, .parts = 5}));
    EXPECT_EQ((std::vector<int32_t>{2, 2, 1, 1, 1}), rows);
}

TEST(RegionKernel, CutsRowsFinelyButNeverFinerThanARow) {
    const testing::SwitchesRestored restored;
    testing::UseWorkers(2);
    if (RegionWorkerCount() < 2) GTEST_SKIP() << "one processor";
    EXPECT_EQ(8, RegionPartCount());
    // With two workers, 320 rows of 1024 pixels make ten parts, a tiny region still makes two, and
    // five very long rows make no more than five. Splitting by columns stays at one part for each
    // worker.
    const std::tuple<MVRECT, Split, int32_t> cases[] = {
        {{0, 0, 1024, 320}, Split::Rows, 10},
        {{0, 0, 10, 10}, Split::Rows, 2},
        {{0, 0, 100'000, 5}, Split::Rows, 5},
        {{0, 0, 1024, 320}, Split::Columns4, 2},
    };
    for (const auto& [region, split, expected] : cases) {
        std::atomic<int32_t> calls = 0;
        const auto count = [&](const RegionPart&) { return ++calls, S_OK; };
        EXPECT_EQ(S_OK, RunRegion(region, region, split, 0, count));
        EXPECT_EQ(expected, calls) << region.Width() << " x " << region.Height();
    }

    testing::UseWorkers(INT32_MAX);
    // One row fewer than there are workers, so each row must become a part of its own: with 8
    // workers, 7 rows and 7 calls.
    const MVRECT low{0, 0, 4000, RegionWorkerCount() - 1};
    std::atomic<int32_t> calls = 0;
    EXPECT_EQ(S_OK, RunRegion(low, low, Split::Rows, 0, [&](const RegionPart&) { return ++calls, S_OK; }));
    EXPECT_EQ(low.Height(), calls) << "fewer rows than workers";
}

TEST(RegionKernel, APartsOwnPartsRunOnTheSameWorkers) {
    const auto pool = g_ThreadPoolPtr.Get();
    const size_t pools = g_ThreadPoolPtr.ThreadInstances();
    std::atomic<int32_t> begun = 0, ran = 0;
    EXPECT_EQ(S_OK, RunParts(100, [&](int32_t) {
                  // Holds each part until as many have begun as the pool has workers, so the inner
                  // parts start while all of them are busy. The wait can end only if the outer
                  // count, 100, is no smaller than the worker count.
                  for (++begun; begun < pool->WorkerCount();) std::this_thread::yield();
                  return RunParts(10, [&](int32_t) { return ++ran, S_OK; });
              }));
    EXPECT_EQ(1000, ran);
    EXPECT_EQ(pools, g_ThreadPoolPtr.ThreadInstances());
}

HRESULT OutOfMemory(const RegionPart&, Plane<const int>, Plane<int>, const int&) {
    throw std::bad_alloc();
}

TEST(RegionKernel, TurnsExceptionsIntoCodesInEveryWay) {
    using Kernel = RegionKernel<Split::Rows, OneInstructionSet<&OutOfMemory>>;
    int pixels[8] = {};
    const Plane<int> plane{pixels, 1, 8, 1};
    // This run pins down the code itself; the next line then asks for the same answer in every
    // way.
    EXPECT_EQ(E_OUTOFMEMORY, Kernel::Run(plane, plane, 0));
    testing::ExpectSameInEveryWay([&] { return Kernel::Run(plane, plane, 0); });
}

TEST(CopyPlane, CopiesPixelsAndNothingElse) {
    const auto source = GuardedPlane<uint16_t>(33, 21, 4, 2).FillWithNoise();
    GuardedPlane<uint16_t> copy(33, 21, 4, 7);
    EXPECT_EQ(S_OK, CopyPlane(source.View(), copy.View()));
    EXPECT_TRUE(copy.GuardsIntact());
    GuardedPlane<uint16_t> back(33, 21, 4, 2);
    // Copies back into a plane built with the same arguments as the source, so that the two can be
    // compared whole.
    EXPECT_EQ(S_OK, CopyPlane(std::as_const(copy).View(), back.View()));
    EXPECT_TRUE(back == source);
}

}  // namespace
}  // namespace pixora
