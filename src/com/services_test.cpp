/*
 * Checks which services a thread finds after acquiring, binding and releasing, and that they
 * outlast a fork and let the process end while in use. Small numbers stand in for engine addresses
 * as owners. The fork and exit tests run as death tests, where the parent judges a child by its
 * exit code.
 */
#include "com/services.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>
#include <vector>

#include "bridges/draxil_loader.h"
#include "bridges/velmor_adapter.h"
#include "runtime/async_pool.h"
#include "runtime/sync.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

TEST(Services, FollowTheEngineObjectOfTheLastCall) {
    AcquireServices(1);
    const auto pool = g_ThreadPoolPtr.Get();
    const auto loader = g_DraxilLoaderPtr.Get();
    // A new thread is bound to no owner, so it finds another pool until it binds to 1. Acquiring
    // for 2 binds as well, and the pool changes again.
    std::thread([&] {
        EXPECT_NE(pool, g_ThreadPoolPtr.Get());
        BindServices(1);
        EXPECT_EQ(pool, g_ThreadPoolPtr.Get());
        EXPECT_EQ(loader, g_DraxilLoaderPtr.Get());
        AcquireServices(2);
        EXPECT_NE(pool, g_ThreadPoolPtr.Get());
        ReleaseServices(2);
    }).join();
    ReleaseServices(1);
    EXPECT_NE(pool, g_ThreadPoolPtr.Get());
}

// At the child's end the address sanitizer looks for leaks, and trips over the threads that are not there.
// The thread sanitizer lets the child start none.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Services, WorkOnInAForkedChild) {
    GTEST_FLAG_SET(death_test_style, "fast");  // forks here, with the services in use
    const auto useServices = [] {
        struct Job final : ThreadProc {
            HRESULT Run() override { return S_OK; }
        } job;
        ThreadProc* const jobs[] = {&job, &job};
        EXPECT_EQ(S_OK, g_ThreadPoolPtr.Get()->Execute(jobs));
        EXPECT_EQ(S_OK, g_VelmorLoaderPtr.Get()->CreateVelmorInstance());
        CSyncEvent done;
        EXPECT_EQ(S_OK, g_AsyncThreadPoolPtr.Get()->Submit([&] { done.Set(); }));
        done.Wait();
    };
    AcquireServices(1);
    useServices();
    // This child leaves without a release, so its exit handlers meet services in use.
    EXPECT_EXIT(std::exit(0), ::testing::ExitedWithCode(0), "");
    const auto useAndRelease = [&] {
        useServices();
        ReleaseServices(1);
        // Failed expectations in the child reach the parent through this code: true becomes 1,
        // which ExitedWithCode(0) refuses.
        std::exit(HasFailure());
    };
    EXPECT_EXIT(useAndRelease(), ::testing::ExitedWithCode(0), "");
    // The child released its own copy of the holders; the parent's owner 1 is still there.
    ReleaseServices(1);
}

TEST(Services, LetAForkedChildEndWhileHostsCall) {
    GTEST_FLAG_SET(death_test_style, "fast");
    std::atomic<bool> bStop{false};
    // Declared after bStop, so the threads are joined before the flag goes away.
    std::vector<std::jthread> hosts;
    for (int i = 1; i <= 3; ++i) {
        hosts.emplace_back([&bStop, i] {
            while (!bStop) {
                AcquireServices(i);
                for (int j = 0; j < 100; ++j) BindServices(i);
                ReleaseServices(i);
            }
        });
    }
    const auto end = [] {
        alarm(20);  // in place of a child that waits for ever
        std::exit(0);
    };
    // Stops at the first failure, as 100 hanging children would take 100 * 20 = 2000 seconds.
    for (int i = 0; i < 100 && !HasFailure(); ++i) EXPECT_EXIT(end(), ::testing::ExitedWithCode(0), "");
    // The loops watch this flag and not the stop token of jthread; unless it is set, the joins at
    // the end of the scope wait for ever.
    bStop = true;
}
#endif

TEST(Services, ProcessEndsWithServicesInUse) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto useAndExit = [] {
        AcquireServices(1);
        const auto askForServices = [](int32_t) { return g_AsyncThreadPoolPtr.Get()->Submit([] {}); };
        if (g_ThreadPoolPtr.Get()->Run(8, askForServices) != S_OK) std::abort();
        std::exit(0);
    };
    EXPECT_EXIT(useAndExit(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace pixora
