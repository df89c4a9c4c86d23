/*
 * Checks what the pool promises: functions run at the same time, threads are used again, a refused
 * thread costs only its own function, and the destructor waits for all that was taken. Two tests
 * read their counters after the pool's scope, when its threads are joined.
 */
#include "runtime/async_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <random>
#include <set>

#include "platform/threads.h"
#include "runtime/kernel_testing.h"
#include "runtime/sync.h"

namespace pixora {
namespace {

using testing::Repetitions;

TEST(AsyncPool, FunctionsRunBesideEachOther) {
    // Declared before the pool, the events outlive the threads that use them.
    CSyncEvent first, second;
    CAsyncThreadPool pool;
    // The first function ends only once the second has run, so a pool with a single thread would
    // run into the time limit.
    EXPECT_EQ(S_OK, pool.Submit([&] {
        second.Wait();
        first.Set();
    }));
    EXPECT_EQ(S_OK, pool.Submit([&] { second.Set(); }));
    EXPECT_TRUE(first.Wait(10000)) << "the second function waited for the first";
}

TEST(AsyncPool, KeepsThreadsForLaterFunctions) {
    CAsyncThreadPool pool;
    std::set<std::thread::id> threads;
    for (int i = 0; i < 200; ++i) {
        CSyncEvent done;
        ASSERT_EQ(S_OK, pool.Submit([&] {
            // The set needs no lock, as each round waits for its function before the next is
            // submitted.
            threads.insert(std::this_thread::get_id());
            done.Set();
        }));
        done.Wait();
    }
    // A thread that has just said "done" may not be free yet, so there can be a few.
    EXPECT_LT(threads.size(), 20u);
}

TEST(AsyncPool, RefusedThreadMeansThatTheFunctionNeverRuns) {
    std::atomic<int> ran{0};
    {
        CAsyncThreadPool pool;
        platform::RefuseThreads(true);
        EXPECT_EQ(E_FAIL, pool.Submit([&] { ran += 1; }));
        platform::RefuseThreads(false);
        // This succeeds only if the refused thread was not counted as free.
        EXPECT_EQ(S_OK, pool.Submit([&] { ran += 10; }));
    }
    EXPECT_EQ(10, ran);
}

TEST(AsyncPool, EndsAtAnyMomentAndRunsWhatItTook) {
    std::minstd_rand random;
    for (int i = 0; i < Repetitions(10000); ++i) {
        std::atomic<int> ran{0};
        const int count = static_cast<int>(random() % 4);
        {
            CAsyncThreadPool pool;
            // Leaving after a random number have run lets the destructor meet functions that are
            // queued, under way or done. A count of 0 ends a pool without threads.
            for (int submitted = 0; submitted < count; ++submitted) pool.Submit([&] { ++ran; });
            while (ran < static_cast<int>(random() % (count + 1))) std::this_thread::yield();
        }
        ASSERT_EQ(count, ran);
    }
}

}  // namespace
}  // namespace pixora
