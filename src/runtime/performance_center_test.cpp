/*
 * Checks when records are accepted, what Flush leaves behind, and that counts and copies hold
 * while eight threads add. Each test makes its own center, so neither the records nor the lasting
 * `keep` switch carry over from one to another.
 */
#include "runtime/performance_center.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>

#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::Repetitions;

// Starts from an empty vector, because GetRecords does not touch it for a buffer without records.
std::vector<PerformanceRecord> Ask(CPerformanceCenter& center, int32_t imageID, int32_t bufferID) {
    std::vector<PerformanceRecord> records;
    center.GetRecords(imageID, bufferID, records);
    return records;
}

TEST(PerformanceCenter, TakesRecordsForTheCurrentBufferOnly) {
    CPerformanceCenter center;
    EXPECT_EQ(E_FAIL, center.AddRecord(PERFORMANCE_RUN, "early", 1));
    EXPECT_EQ(E_FAIL, center.Flush());
    center.Begin(1, 2);
    EXPECT_EQ(S_OK, center.AddRecord(PERFORMANCE_TASK_4, std::string(64, 'x'), 0.5));
    // One character over the limit; the size of 1 below shows that the refused record left nothing
    // behind.
    EXPECT_EQ(E_INVALIDARG, center.AddRecord(PERFORMANCE_TASK_4, std::string(65, 'x'), 0.5));
    center.End();
    EXPECT_EQ(E_FAIL, center.AddRecord(PERFORMANCE_RUN, "late", 1));

    const auto records = Ask(center, 1, 2);
    ASSERT_EQ(1u, records.size());
    // The length is given because a name of 64 characters has no terminator.
    EXPECT_EQ(std::string(64, 'x'), std::string(records[0].name, 64));
    EXPECT_EQ(0.5, records[0].dSeconds);
    EXPECT_EQ(uint32_t{PERFORMANCE_TASK_4}, records[0].nCategory);
    // The pair is ordered: image 2 with buffer 1 is another key than image 1 with buffer 2.
    EXPECT_EQ(0u, center.GetRecordCount(2, 1));
}

TEST(PerformanceCenter, FlushSparesTheLastDetectionOnceOneWasKept) {
    CPerformanceCenter center;
    center.Begin(1, 1);
    center.AddRecord(PERFORMANCE_DETECTION, "not kept", 1);
    center.Flush();
    EXPECT_EQ(0u, center.GetRecordCount(1, 1));
    center.AddRecord(PERFORMANCE_DETECTION, "first", 1, true);
    center.AddRecord(PERFORMANCE_DETECTION, "second", 1, true);
    // The newest record is no detection, so Flush must search back past it to find "second".
    center.AddRecord(PERFORMANCE_RUN, "run", 1);
    center.Flush();
    const auto records = Ask(center, 1, 1);
    ASSERT_EQ(1u, records.size());
    EXPECT_STREQ("second", records[0].name);
}

TEST(PerformanceCenter, CountsAndGivesWhileBlocksAdd) {
    CPerformanceCenter center;
    center.Begin(3, 4);
    // Counts the threads that are still adding; the loop below reads until it reaches 0.
    std::atomic<int> adding{8};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (int added = 0; added < Repetitions(1000); ++added)
                center.AddRecord(PERFORMANCE_RUN, "block", 1);
            --adding;
        });
    }
    std::vector<PerformanceRecord> records;
    while (adding > 0) {
        const uint32_t count = center.GetRecordCount(3, 4);
        std::this_thread::yield();
        center.GetRecords(3, 4, records);
        // Nobody flushes here, so the list can only grow between the two calls, and the earlier
        // count must not exceed the later copy.
        ASSERT_LE(count, records.size());
    }
    for (std::thread& thread : threads) thread.join();
    // A lost record would make this sum too small.
    EXPECT_EQ(8u * Repetitions(1000), Ask(center, 3, 4).size());
}

}  // namespace
}  // namespace pixora
