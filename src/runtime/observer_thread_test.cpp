/*
 * Checks that a pushed task is answered exactly once, whether it runs, throws, is cleared, is
 * refused or is cut off by the end of the thread. Task wraps a function and records its answer,
 * and Wait blocks until OnComplete has come. The tests hold tasks back with events or end the
 * thread at random moments to reach the cases that depend on timing.
 */
#include "runtime/observer_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <random>
#include <stdexcept>
#include <vector>

#include "runtime/kernel_testing.h"
#include "runtime/sync.h"

namespace pixora {
namespace {

using testing::Repetitions;

struct Task final : CThreadTask {
    explicit Task(std::function<HRESULT()> work) : work(std::move(work)) {}
    HRESULT Run() override { return work(); }
    void OnComplete(HRESULT hr) override {
        // The old value must be 0, so a second completion fails here.
        EXPECT_EQ(0, nCompleted++);
        // Stored before the event is set, so Wait reads the finished answer.
        answer = hr;
        done.Set();
    }
    HRESULT Wait() {
        done.Wait();
        return answer;
    }

    std::function<HRESULT()> work;
    CSyncEvent done;
    std::atomic<int> nCompleted{0};
    HRESULT answer = S_OK;
};

std::shared_ptr<Task> Push(CObservorThread& thread, std::function<HRESULT()> work) {
    auto task = std::make_shared<Task>(std::move(work));
    thread.Push(task);
    return task;
}

TEST(ObserverThread, RunsTasksInOrderOnOneThread) {
    CObservorThread thread;
    EXPECT_EQ(S_OK, thread.Run());
    std::vector<uint32_t> order;
    std::vector<std::shared_ptr<Task>> tasks;
    for (uint32_t id = 1; id <= 100; ++id) {
        // The comma drops the void of push_back and makes the id the answer; positive values count
        // as success. The vector needs no lock, because one thread fills it and the test reads it
        // only after all the waits.
        tasks.push_back(Push(thread, [&order, id] { return order.push_back(id), static_cast<HRESULT>(id); }));
    }
    for (uint32_t id = 1; id <= 100; ++id) EXPECT_EQ(static_cast<HRESULT>(id), tasks[id - 1]->Wait());
    for (uint32_t id = 1; id <= 100; ++id) EXPECT_EQ(id, order[id - 1]);
    // Guarded turns the exception into E_FAIL, and the thread lives on for the next task.
    EXPECT_EQ(E_FAIL, Push(thread, []() -> HRESULT { throw std::runtime_error("x"); })->Wait());
    EXPECT_EQ(S_FALSE, Push(thread, [] { return S_FALSE; })->Wait()) << "a sleeping thread wakes up";
}

TEST(ObserverThread, DroppedTasksComplete) {
    CObservorThread thread;
    CSyncEvent begun, go;
    const auto running = Push(thread, [&] {
        begun.Set();
        go.Wait();
        return S_OK;
    });
    // From here the first task is out of the list, so Clear can drop only the second one.
    begun.Wait();
    const auto cleared = Push(thread, [] { return S_OK; });
    thread.Clear();
    EXPECT_EQ(E_FAIL, cleared->Wait());

    const auto queued = Push(thread, [] { return S_OK; });
    std::thread stopping([&] { thread.Stop(); });
    // Once the stop has begun, a new task is refused while the running one still goes on.
    while (thread.Run() == S_OK) std::this_thread::yield();
    EXPECT_EQ(E_FAIL, Push(thread, [] { return S_OK; })->Wait());
    // Stop is joining the thread and cannot return before this; its Clear then fails the queued
    // task.
    go.Set();
    stopping.join();
    EXPECT_EQ(S_OK, running->Wait());
    EXPECT_EQ(E_FAIL, queued->Wait());
}

TEST(ObserverThread, TriesAgainAfterARefusedThread) {
    CObservorThread thread;
    platform::RefuseThreads(true);
    EXPECT_EQ(E_FAIL, thread.Run());
    // With no thread to run it, Push itself completes the task before it returns.
    EXPECT_EQ(E_FAIL, Push(thread, [] { return S_OK; })->Wait());
    platform::RefuseThreads(false);
    EXPECT_EQ(S_OK, Push(thread, [] { return S_OK; })->Wait());
}

TEST(ObserverThread, AffinityFollowsTheMaskAndComesBack) {
    const uint32_t mask = testing::OneProcessor(true);
    CObservorThread thread;
    EXPECT_EQ(S_OK, thread.SetAffinityMask(mask)) << "no thread yet";
    // The function is pushed as the task, so it counts the processors of the observer thread and
    // not those of the test's.
    const auto count = [&] { return Push(thread, testing::UsableProcessors)->Wait(); };
    EXPECT_EQ(testing::UsableProcessors(), count());
    EXPECT_EQ(S_OK, thread.SetAffinityMask(mask));
    // The empty mask is refused before the affinity is touched, so the count below is still 1.
    EXPECT_EQ(E_INVALIDARG, thread.SetAffinityMask(0));
    EXPECT_EQ(1, count());
    thread.ResetAffinity();
    EXPECT_EQ(testing::UsableProcessors(), count());
}

TEST(ObserverThread, EndsAtAnyMomentAndLeavesNobodyWaiting) {
    std::minstd_rand random;
    for (int i = 0; i < Repetitions(10000); ++i) {
        // Declared outside the block, so the tasks outlive the thread and can be checked after its
        // destructor has joined it.
        std::vector<std::shared_ptr<Task>> tasks;
        {
            CObservorThread thread;
            const int count = static_cast<int>(random() % 4);
            for (int pushed = 0; pushed < count; ++pushed) {
                tasks.push_back(Push(thread, [] { return S_OK; }));
            }
            // With a count of 0 the first test keeps `% count` from dividing by zero; the
            // destructor then meets an object that never had a thread.
            if (count && random() % 2) tasks[random() % count]->Wait();
            if (random() % 4 == 0) thread.Clear();
        }
        for (const auto& task : tasks) ASSERT_EQ(1, task->nCompleted);
    }
}

}  // namespace
}  // namespace pixora
