/*
 * Tests which instance a thread gets from a holder and when instances end. Service counts its
 * living objects and can run a callback from its destructor, which shows both leaks and the moment
 * of destruction. Short-lived threads are joined before anything is checked; where many must live
 * at once, events let them in one by one and hold them until the end.
 */
#include "runtime/object_holder.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "runtime/kernel_testing.h"
#include "runtime/sync.h"

namespace pixora {
namespace {

std::atomic<int> s_nLiving{0};

struct Service {
    Service() { ++s_nLiving; }
    ~Service() {
        if (beforeEnd) beforeEnd();
        --s_nLiving;
    }
    std::function<void()> beforeEnd;
};

// join() returns after the thread's thread_local objects are gone, so the holder has already been
// told of its end.
void OnNewThread(const std::function<void()>& work) {
    std::thread(work).join();
}

TEST(ObjectHolder, BoundThreadFollowsTheLastBinding) {
    // Static, since the calling thread names the holder as a listener and tells it at its own end,
    // long after the test has returned.
    static constinit ObjectHolder<Service> holder;
    const auto first = holder.Acquire(1);
    EXPECT_EQ(first, holder.Get()) << "making the instance binds the thread";
    std::shared_ptr<Service> second;
    OnNewThread([&] { second = holder.Acquire(2); });
    EXPECT_EQ(second, holder.Acquire(2));
    EXPECT_EQ(first, holder.Get()) << "finding the instance binds nobody";
    holder.Bind(2);
    EXPECT_EQ(second, holder.Get());
    // Get() answers a bound thread before it looks for or makes an instance of the thread's own.
    EXPECT_EQ(0u, holder.ThreadInstances());

    std::shared_ptr<Service> found;
    EXPECT_FALSE(holder.GetByOwner(3, found));
    EXPECT_TRUE(holder.GetByOwner(1, found));
    EXPECT_EQ(first, found);

    EXPECT_EQ(second, holder.Release(2));
    EXPECT_EQ(nullptr, holder.Release(2));
    const auto own = holder.Get();
    EXPECT_TRUE(own && own != first && own != second) << "without its owner the thread is on its own";
    EXPECT_EQ(own, holder.Get());

    holder.Destroy();
    EXPECT_EQ(nullptr, holder.Get());
    // Owner 1 was not released, so it is Destroy() that dropped the entry.
    EXPECT_FALSE(holder.GetByOwner(1, found));
}

TEST(ObjectHolder, PoolWorkersHaveServicesOfTheirOwn) {
    constexpr int64_t kOwner = 1;
    const auto pool = g_ThreadPoolPtr.Acquire(kOwner);
    EXPECT_EQ(pool, g_ThreadPoolPtr.Get());
    struct Job final : ThreadProc {
        HRESULT Run() override {
            pool = g_ThreadPoolPtr.Get().get();
            return S_OK;
        }
        CThreadPool* pool = nullptr;
    } job;
    ThreadProc* jobs[] = {&job};
    EXPECT_EQ(S_OK, pool->Execute(jobs));
    EXPECT_TRUE(job.pool && job.pool != pool.get());
    // Also unbinds this thread, so that later tests do not get this pool.
    g_ThreadPoolPtr.Release(kOwner);
}

TEST(ObjectHolder, EndedThreadsLeaveNothingBehind) {
    static constinit ObjectHolder<Service> holder;
    const int before = s_nLiving;
    const auto owned = holder.Acquire(1);
    for (int i = 0; i < 1000; ++i) {
        OnNewThread([&] {
            // Get() makes an instance of the thread's own and Bind() then adds a binding, so the
            // thread's end has both to clear.
            ASSERT_NE(owned, holder.Get()) << "inherited the binding of an ended thread";
            holder.Bind(1);
            ASSERT_EQ(owned, holder.Get());
        });
        ASSERT_EQ(0u, holder.ThreadInstances());
    }
    EXPECT_EQ(before + 1, s_nLiving);
    holder.Destroy();
}

TEST(ObjectHolder, ManyLivingThreadsShareABoundedTable) {
    static constinit ObjectHolder<Service> holder;
    const auto frequent = holder.Get();
    // Brings the count to 1001. The 100 newcomers cause five evictions, which halve it to 500,
    // 250, 125, 62 and 31, still above the 2 uses of a newcomer.
    for (int i = 0; i < 1000; ++i) holder.Get();
    CSyncEvent end;
    std::vector<std::thread> threads;
    for (int i = 0; i < 100; ++i) {
        CSyncEvent asked;
        threads.emplace_back([&] {
            EXPECT_EQ(holder.Get(), holder.Get()) << "a newcomer lost its instance";
            EXPECT_LE(holder.ThreadInstances(), 32u);
            asked.Set();
            end.Wait();
        });
        // Newcomers enter one at a time, which keeps the counts and the evictions the same on each
        // run.
        asked.Wait();
    }
    EXPECT_EQ(frequent, holder.Get()) << "whoever asks often keeps its instance";
    end.Set();
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(1u, holder.ThreadInstances());
    holder.Destroy();
}

// As a pool does, which waits for workers that may ask the holder.
TEST(ObjectHolder, InstancesEndOutsideItsLock) {
    static constinit ObjectHolder<Service> holder;
    std::atomic<int> ended{0};
    const auto askElsewhere = [&] {
        // Needs the holder's lock on another thread: were it still held while the instance ends,
        // the join would wait forever.
        OnNewThread([&] { holder.ThreadInstances(); });
        ++ended;
    };
    OnNewThread([&] { holder.Get()->beforeEnd = askElsewhere; });
    EXPECT_EQ(1, ended) << "the thread's end";

    holder.Get()->beforeEnd = askElsewhere;
    CSyncEvent end;
    std::vector<std::thread> threads;
    for (int i = 0; i < 40; ++i) {
        CSyncEvent asked;
        threads.emplace_back([&] {
            // Ten uses each against the single use of the main thread's instance, which is
            // therefore among the 16 evicted when the 31st thread finds 31 entries.
            for (int use = 0; use < 10; ++use) holder.Get();
            asked.Set();
            end.Wait();
        });
        asked.Wait();
    }
    EXPECT_EQ(2, ended) << "eviction";
    end.Set();
    for (std::thread& thread : threads) thread.join();

    holder.Acquire(1)->beforeEnd = askElsewhere;
    // The returned pointer is the last reference and goes at the end of this statement, after
    // Release() has unlocked.
    holder.Release(1);
    EXPECT_EQ(3, ended) << "release";
    holder.Get()->beforeEnd = askElsewhere;
    holder.Destroy();
    EXPECT_EQ(4, ended) << "the holder's end";
}

}  // namespace
}  // namespace pixora
