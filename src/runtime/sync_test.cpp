#include "runtime/sync.h"

#include <gtest/gtest.h>

#include <vector>

namespace pixora {
namespace {

constexpr int kTimes = 50;

int CountTurnsOfTwoThreads() {
    CriticalSectionObj section;
    std::vector<int> entered;
    const auto work = [&](int who) {
        using Clock = std::chrono::steady_clock;
        for (int i = 0; i < kTimes; ++i) {
            const std::lock_guard lock(section), again(section);
            entered.push_back(who);
            const auto end = Clock::now() + std::chrono::milliseconds(1);
            while (Clock::now() < end);  // keeps running, and by now the other one waits
        }
    };
    std::thread other(work, 1);
    work(0);
    other.join();
    int turns = 0;
    for (size_t i = 1; i < entered.size(); ++i) turns += entered[i] != entered[i - 1];
    return turns;
}

// As previews that follow each other, and a window that asks between them.
TEST(CriticalSection, ThreadsEnterByTurns) {
    int turns = 0;
    // A busy machine may stop a thread before it asks.
    for (int tries = 0; tries < 10 && turns <= kTimes; ++tries) turns = CountTurnsOfTwoThreads();
    EXPECT_GT(turns, kTimes);
}

}  // namespace
}  // namespace pixora
