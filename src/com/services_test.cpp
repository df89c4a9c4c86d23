#include "com/services.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "bridges/draxil_loader.h"
#include "runtime/async_pool.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

TEST(Services, FollowTheEngineObjectOfTheLastCall) {
    AcquireServices(1);
    const auto pool = g_ThreadPoolPtr.Get();
    const auto loader = g_DraxilLoaderPtr.Get();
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
