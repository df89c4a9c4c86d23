#include "platform/pages.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>

namespace pixora::platform {
namespace {

TEST(Pages, AreAlignedZeroAndCounted) {
    const size_t before = PagesInUse();
    for (const size_t bytes : {size_t{1}, size_t{4097}, size_t{2} << 20, (size_t{5} << 20) + 3}) {
        Pages pages(bytes);
        ASSERT_TRUE(pages);
        EXPECT_EQ(0u, reinterpret_cast<size_t>(pages.Data()) % 4096);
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

TEST(Pages, AreEmptyWhenRefused) {
    EXPECT_FALSE(Pages(0));
    EXPECT_FALSE(Pages(SIZE_MAX));
    EXPECT_FALSE(Pages(SIZE_MAX / 2));
    FailPagesAfter(1);
    EXPECT_TRUE(Pages(10));
    EXPECT_FALSE(Pages(10));
    EXPECT_TRUE(Pages(10));
}

#ifdef __SANITIZE_ADDRESS__
TEST(Pages, ShowAnOverrunToTheSanitizer) {
    constexpr size_t kRow = 24, kRows = 5;
    const Pages pages(kRow * kRows);
    EXPECT_DEATH(pages.Data<volatile uint8_t>()[kRow * kRows] = 1, "heap-buffer-overflow");
}
#endif

}  // namespace
}  // namespace pixora::platform
