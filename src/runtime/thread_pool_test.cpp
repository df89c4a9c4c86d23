/*
 * Checks a thread pool from outside: which answer a run gives, on which threads its work lands,
 * and that changed settings, early destruction and nested runs lose no part. The parts count
 * themselves in atomics or note their thread, and the tests compare the results after the call
 * returns, which relies on the call waiting for its own parts. Failures are chosen by index, so
 * the expected answer doesn't depend on which thread finishes first. The tests with many rounds
 * look for rare interleavings, so one good round proves little.
 */
#include "runtime/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <numeric>
#include <random>
#include <stdexcept>

#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::Repetitions;

TEST(ThreadPool, AnswersTheFirstFailureAndRunsAllParts) {
    CThreadPool pool;
    for (int i = 0; i < Repetitions(10000); ++i) {
        std::atomic<int> ran{0};
        const HRESULT hr = pool.Run(8, [&](int32_t index) {
            ++ran;
            // Part 5 may finish before part 2, so E_FAIL in each round shows that the index
            // decides and not the time.
            return index == 2 ? E_FAIL : index == 5 ? E_OUTOFMEMORY : S_OK;
        });
        ASSERT_EQ(E_FAIL, hr);
        ASSERT_EQ(8, ran);
    }
}

TEST(ThreadPool, AnswersTheLastPartWithoutAFailureAndTurnsExceptionsIntoCodes) {
    CThreadPool pool;
    // With a count of 0 the function is not called, so its E_FAIL must not show up.
    EXPECT_EQ(S_OK, pool.Run(0, [](int32_t) { return E_FAIL; }));
    EXPECT_EQ(S_FALSE, pool.Run(5, [](int32_t index) { return index == 4 ? S_FALSE : S_OK; }));
    EXPECT_EQ(E_OUTOFMEMORY, pool.Run(3, [](int32_t) -> HRESULT { throw std::bad_alloc(); }));
    EXPECT_EQ(E_FAIL, pool.Run(3, [](int32_t) -> HRESULT { throw std::runtime_error("x"); }));
}

struct Job final : ThreadProc {
    HRESULT Run() override {
        thread = std::this_thread::get_id();
        return answer;
    }
    HRESULT answer = S_OK;
    // Keeps the default id, which belongs to no thread, until the job has run. The tests use that
    // to recognise a dropped job.
    std::thread::id thread;
};

struct Jobs {
    explicit Jobs(std::vector<HRESULT> answers) : jobs(answers.size()) {
        for (size_t i = 0; i < jobs.size(); ++i) {
            jobs[i].answer = answers[i];
            // The pointers stay valid because the vector got its full size in the initializer and
            // doesn't grow afterwards.
            pointers.push_back(&jobs[i]);
        }
    }
    std::vector<Job> jobs;
    std::vector<ThreadProc*> pointers;
};

TEST(ThreadPool, JobsRunOnWorkersUnlessDisabledOrWithoutThem) {
    const auto self = std::this_thread::get_id();
    CThreadPool pool;
    Jobs blocks({S_OK, E_OUTOFMEMORY, S_FALSE, E_FAIL});
    EXPECT_EQ(E_OUTOFMEMORY, pool.Execute(blocks.pointers));
    // Jobs 2 and 3 are checked too, so the failure of job 1 must not have dropped them.
    for (const Job& job : blocks.jobs) EXPECT_TRUE(job.thread != self && job.thread != std::thread::id());

    pool.SetEnable(false);
    // S_FALSE is a success code, so job 0 doesn't stop the sequence. Job 1 does, and job 2 keeps
    // its default id.
    Jobs inOrder({S_FALSE, E_FAIL, S_OK});
    EXPECT_EQ(E_FAIL, pool.Execute(inOrder.pointers));
    EXPECT_EQ(self, inOrder.jobs[0].thread);
    EXPECT_EQ(std::thread::id(), inOrder.jobs[2].thread) << "a failure drops the jobs after it";

    pool.SetEnable(true);
    pool.m_fnStopAllThread();
    Jobs late({S_OK, S_OK});
    EXPECT_EQ(S_OK, pool.Execute(late.pointers));
    EXPECT_EQ(self, late.jobs[1].thread);
}

TEST(ThreadPool, WorksWithoutThreads) {
    platform::RefuseThreads(true);
    CThreadPool pool;
    std::vector<int32_t> ran;
    EXPECT_EQ(S_OK, pool.Run(8, [&](int32_t index) {
        // The vector needs no lock only because, without workers, the calling thread has to run
        // all parts itself. The order 0 to 7 is checked for the same reason.
        ran.push_back(index);
        return S_OK;
    }));
    platform::RefuseThreads(false);
    EXPECT_EQ((std::vector<int32_t>{0, 1, 2, 3, 4, 5, 6, 7}), ran);
}

TEST(ThreadPool, ServesManyThreadsWhileItsSettingsChange) {
    CThreadPool pool;
    const uint32_t mask = testing::OneProcessor(true);
    std::atomic<bool> stop{false};
    std::thread changing([&] {
        std::minstd_rand random;
        while (!stop) {
            // Restores the full count first, because SetMaxCount can only lower it. Without this
            // the count would soon stay at its smallest value.
            pool.m_fnGetCoreCount();
            pool.SetMaxCount(static_cast<int32_t>(random() % 8));
            pool.SetEnable(random() % 4 != 0);
            if (random() % 64 == 0) pool.SetAffinityMask(mask);
            if (random() % 64 == 0) pool.ResetAffinity();
        }
    });
    std::vector<std::thread> callers;
    for (int caller = 0; caller < 4; ++caller) {
        callers.emplace_back([&pool, caller] {
            for (int run = 0; run < Repetitions(20000); ++run) {
                int64_t values[16] = {};
                const HRESULT hr = pool.Run(16, [&](int32_t index) {
                    values[index] = index + caller;
                    // In runs where run % 32 is 16 or more, no index matches and the answer must
                    // be S_OK. Run 5 fails at part 5, run 20 nowhere.
                    return index == run % 32 ? E_FAIL : S_OK;
                });
                ASSERT_EQ(run % 32 < 16 ? E_FAIL : S_OK, hr);
                // The indices 0 to 15 add up to 120, and each of the 16 parts adds the caller's
                // number, so caller 2 expects 152. The sum is also due after a failure and while
                // the pool is disabled, so no part may be dropped.
                ASSERT_EQ(120 + 16 * caller, std::accumulate(values, values + 16, int64_t{0}));
            }
        });
    }
    for (std::thread& caller : callers) caller.join();
    // Set only after the callers have ended, so that the settings keep changing during all their
    // runs.
    stop = true;
    changing.join();
}

TEST(ThreadPool, CanGoAtAnyMoment) {
    std::minstd_rand random;
    for (int i = 0; i < Repetitions(10000); ++i) {
        // A new pool each round. With 0 runs it is destroyed without having had any work,
        // otherwise right after its last run, when workers may still be on their way back to
        // sleep.
        CThreadPool pool;
        std::atomic<int> ran{0};
        const int parts = static_cast<int>(random() % 12);
        for (int run = static_cast<int>(random() % 3); run > 0; --run) {
            ran = 0;
            pool.Run(parts, [&](int32_t) { return ++ran, S_OK; });
            ASSERT_EQ(parts, ran);
        }
    }
}

TEST(ThreadPool, GoesOnWhenAllThreadsWaitForPartsOfTheirOwn) {
    CThreadPool pool;
    const int32_t threads = pool.WorkerCount(), jobs = 3 * threads;
    for (const bool bTied : {false, true}) {
        SCOPED_TRACE(bTied);
        if (bTied) {
            ASSERT_EQ(S_OK, pool.SetAffinityMask(testing::OneProcessor(true)));
        }
        std::atomic<int32_t> begun{0}, ran{0};
        const HRESULT hr = pool.Run(jobs, [&](int32_t job) {
            // Holds each early job until as many jobs have begun as there are workers, so that
            // many threads are inside a job when the inner runs start. Yielding matters once the
            // mask puts all workers on one processor.
            for (++begun; begun < threads;) std::this_thread::yield();
            return pool.Run(16, [&](int32_t part) {
                ++ran;
                // Job 0 succeeds, job 1 fails with E_OUTOFMEMORY and the later ones with E_FAIL.
                // The outer run must therefore pass on the inner answer of job 1.
                return job == 1 && part == 2 ? E_OUTOFMEMORY : job > 1 ? E_FAIL : S_OK;
            });
        });
        EXPECT_EQ(E_OUTOFMEMORY, hr);
        EXPECT_EQ(16 * jobs, ran);
    }
}

// Of eight parts, those that may run on another number of processors.
int PartsWithOtherThan(int32_t processors, CThreadPool& pool) {
    std::atomic<int> others{0};
    pool.Run(8, [&](int32_t) {
        std::this_thread::sleep_for(std::chrono::milliseconds(2));  // so that the workers get their share
        if (testing::UsableProcessors() != processors) ++others;
        return S_OK;
    });
    return others;
}

TEST(ThreadPool, CountAndAffinityRefuseWhatTheMachineLacks) {
    CThreadPool pool;
    const int32_t count = pool.WorkerCount();
    EXPECT_EQ(platform::ProcessorCount(), count);
    for (const int32_t refused : {0, -1, count, count + 1}) EXPECT_EQ(E_FAIL, pool.SetMaxCount(refused));
    // With a single processor, 1 is already the current count and would be refused like the other
    // values that don't lower it.
    if (count > 1) {
        EXPECT_EQ(S_OK, pool.SetMaxCount(1));
    }
    pool.m_fnGetCoreCount();
    EXPECT_EQ(count, pool.WorkerCount());

    EXPECT_EQ(E_INVALIDARG, pool.SetAffinityMask(0));
    const uint32_t mask = testing::OneProcessor(true);
    if (const uint32_t missing = testing::OneProcessor(false)) {
        // One processor that is missing spoils the whole mask, even though the other one exists.
        EXPECT_EQ(E_INVALIDARG, pool.SetAffinityMask(mask | missing));
    }
    ASSERT_EQ(S_OK, pool.SetAffinityMask(mask));
    EXPECT_EQ(0, PartsWithOtherThan(1, pool)) << "the mask ties all parts to the workers";
    // As the kernels of a block do, which runs on a worker.
    CThreadPool startedByWorker;
    // While the mask holds, this part runs on a tied worker, and the second pool starts its own
    // workers from there. On Linux a new thread inherits the affinity of the thread that creates
    // it, so they could be left tied after the first pool is reset.
    pool.Run(1, [&](int32_t) { return startedByWorker.Run(8, [](int32_t) { return S_OK; }); });
    pool.ResetAffinity();
    EXPECT_EQ(0, PartsWithOtherThan(count, pool));
    EXPECT_EQ(0, PartsWithOtherThan(count, startedByWorker)) << "inherited a mask that is gone";
}

// In a process of its own, since the processors are counted once.
TEST(ThreadPool, ATiedThreadThatCountsFirstTiesNobodyElse) {
    // This style runs the test binary anew for the child, so no earlier test has counted the
    // processors there.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto countAndExit = [] {
        std::thread([] {
            cpu_set_t one;
            CPU_ZERO(&one);
            CPU_SET(sched_getcpu(), &one);
            // A pid of 0 means the calling thread, so the main thread keeps its processors.
            sched_setaffinity(0, sizeof(one), &one);
            CThreadPool();
        }).join();
        // The main thread's pool must have as many workers as this thread may use processors,
        // although the first count came from a thread tied to one.
        std::exit(CThreadPool().WorkerCount() == testing::UsableProcessors() ? 0 : 1);
    };
    EXPECT_EXIT(countAndExit(), ::testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace pixora
