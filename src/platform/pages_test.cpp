/*
 * Tests how page memory is handed out, counted, kept for reuse and refused. The counters and the
 * kept mappings belong to the whole process, so tests compare with the number at their start or
 * empty the store first. What is kept can be tested only without the address sanitizer, an overrun
 * only with it.
 */
#include "platform/pages.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

namespace pixora::platform {
namespace {

TEST(Pages, AreAlignedZeroAndCounted) {
    const size_t before = PagesInUse();
    for (const size_t bytes : {size_t{1}, size_t{4097}, size_t{2} << 20, (size_t{5} << 20) + 3}) {
        Pages pages(bytes);
        ASSERT_TRUE(pages);
        EXPECT_EQ(0u, reinterpret_cast<size_t>(pages.Data()) % 4096);
        // The count is of the bytes asked for, not of the whole pages behind them.
        EXPECT_EQ(before + bytes, PagesInUse());
        auto* first = pages.Data<uint8_t>();
        EXPECT_TRUE(std::all_of(first, first + bytes, [](uint8_t byte) { return byte == 0; }));
        std::fill_n(first, bytes, uint8_t{1});
        const Pages moved = std::move(pages);
        EXPECT_FALSE(pages);
        EXPECT_EQ(first, moved.Data<uint8_t>());
    }
    EXPECT_EQ(before, PagesInUse());
}

#ifndef __SANITIZE_ADDRESS__
constexpr size_t kMB = size_t{1} << 20;

TEST(Pages, AreKeptForARequestOfNearlyTheirSize) {
    // This keeper ends at once, and if it is the only one, all kept mappings are dropped.
    PageKeeper{};
    const size_t used = PagesInUse();
    Pages older = Pages::Scratch(10 * kMB), newer = Pages::Scratch(10 * kMB);
    const void* const memory = newer.Data();
    older = {};
    newer = {};
    EXPECT_EQ(20 * kMB, KeptPages());
    EXPECT_EQ(used, PagesInUse());

    // None of these may use a kept mapping: the first rounds up to 12 MB, the second would waste 4
    // MB where 1.5 MB are allowed, and large zeroed requests take fresh memory.
    const Pages others[] = {Pages::Scratch(10 * kMB + 1), Pages::Scratch(6 * kMB), Pages(10 * kMB)};
    FailPagesAfter(0);
    EXPECT_FALSE(Pages::Scratch(10 * kMB));
    EXPECT_EQ(20 * kMB, KeptPages());
    // The waste of 2 MB is just a quarter of 8 MB, and the search begins with the newest.
    EXPECT_EQ(memory, Pages::Scratch(8 * kMB).Data());
    EXPECT_EQ(memory, Pages::Scratch(9 * kMB + 1).Data());

    // The size passes the first check but cannot be mapped, so the kept mappings are dropped
    // before the second try.
    EXPECT_FALSE(Pages(SIZE_MAX / 2));
    EXPECT_EQ(0u, KeptPages());
}

// The pages stay untouched, and so take no memory.
TEST(Pages, AreKeptUpToALimitAndTheOldestGoFirst) {
    PageKeeper{};
    const auto useTogether = [](size_t megabytes, size_t others) {
        const Pages pages[] = {Pages(megabytes * kMB), Pages(others * kMB)};
    };
    useTogether(300, 400);
    EXPECT_EQ(700 * kMB, KeptPages()) << "what was needed at the same time";
    // 700 kept and 200 new exceed the highest use of 700, so the oldest, of 400, goes; 300 and 200
    // remain.
    Pages{200 * kMB};
    EXPECT_EQ(500 * kMB, KeptPages()) << "room for more than was ever needed";
    // The 600 are released first; adding 500 would pass 1024, so all older ones go.
    useTogether(500, 600);
    EXPECT_EQ(500 * kMB, KeptPages()) << "at most 1 GB";

    // The table has 512 places, so later releases push out the oldest mappings, whatever their
    // size.
    std::vector<Pages> small(3000);
    for (Pages& pages : small) pages = Pages(1);
    small.clear();
    EXPECT_LT(KeptPages(), 3000u * 4096);
}
#endif

TEST(Pages, AreZeroAgainAfterScratchWhichTestsSpoil) {
    constexpr ptrdiff_t kBytes = 10'000;
    const auto zeros = [](const Pages& pages) {
        return std::count(pages.Data<uint8_t>(), pages.Data<uint8_t>() + kBytes, 0);
    };
    // Holds only once SpoilScratchPages was called, which has scratch filled with 0xCD.
    EXPECT_EQ(0, zeros(Pages::Scratch(kBytes)));
    EXPECT_EQ(kBytes, zeros(Pages(kBytes)));
}

TEST(Pages, AreEmptyWhenRefused) {
    EXPECT_FALSE(Pages(0));
    EXPECT_FALSE(Pages(SIZE_MAX));
    EXPECT_FALSE(Pages(SIZE_MAX / 2));
    // The count falls from 1 to 0 to -1, so just the second request is refused.
    FailPagesAfter(1);
    EXPECT_TRUE(Pages(10));
    EXPECT_FALSE(Pages(10));
    EXPECT_TRUE(Pages(10));
}

#ifdef __SANITIZE_ADDRESS__
TEST(Pages, ShowAnOverrunToTheSanitizer) {
    constexpr size_t kRow = 24, kRows = 5;
    const Pages pages(kRow * kRows);
    // Byte 120 is the first behind the end; rounded up to a whole page, the memory would hide the
    // write.
    EXPECT_DEATH(pages.Data<volatile uint8_t>()[kRow * kRows] = 1, "heap-buffer-overflow");
}
#endif

}  // namespace
}  // namespace pixora::platform
