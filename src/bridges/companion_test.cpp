#include <gtest/gtest.h>

#include <thread>

#include "bridges/companion_testing.h"
#include "bridges/draxil_loader.h"
#include "bridges/velmor_adapter.h"
#include "pixora/companions/denoise.h"
#include "runtime/kernel_testing.h"
#include "runtime/memory_testing.h"

namespace pixora::testing {
namespace {

TEST(DraxilLoader, RoleAndVersionChooseTheFile) {
    using Create = std::function<HRESULT(DraxilLoader&)>;
    const auto denoise = [](int32_t nVersion) -> Create {
        return [=](DraxilLoader& loader) {
            CompanionHandle<IDenoise> handle;
            return loader.CreateDenoise(handle, nVersion);
        };
    };
    const auto blur = [](int32_t nVersion) -> Create {
        return [=](DraxilLoader& loader) {
            CompanionHandle<IBlur> handle;
            return loader.CreateBlur(handle, nVersion);
        };
    };
    const Create clone = [](DraxilLoader& loader) {
        CompanionHandle<IClone> handle;
        return loader.CreateClone(handle);
    };
    const Create hdr = [](DraxilLoader& loader) {
        CompanionHandle<IHdr> handle;
        return loader.CreateHDR(handle);
    };
    const std::pair<Create, int32_t> kCases[] = {{denoise(3), 3}, {denoise(4), 4}, {denoise(5), 5},
                                                 {denoise(8), 5}, {clone, 5},      {hdr, 6},
                                                 {blur(7), 6},    {blur(5), 0}};
    for (int32_t nEdition = 3; nEdition <= 6; ++nEdition) {
        const CompanionFolder folder;
        folder.AddProbe("Draxil" + std::to_string(nEdition) + ".so");
        for (const auto& [create, nWanted] : kCases)
            EXPECT_EQ(create(*std::make_shared<DraxilLoader>()) != E_POINTER, nWanted == nEdition)
                << nEdition;
    }
}

TEST(DraxilLoader, ReusesIdleMainObjectsAndLosesNone) {
    const CompanionFolder folder;
    Probe& probe = folder.AddProbe("Draxil4.so");
    const int32_t nBefore = probe.nLiving;
    auto pLoader = std::make_shared<DraxilLoader>();
    CompanionHandle<IDenoise> first, second;
    ASSERT_EQ(pLoader->CreateDenoise(first, 4), S_OK);
    ASSERT_EQ(pLoader->CreateDenoise(second, 4), S_OK);
    EXPECT_EQ(probe.nLiving - nBefore, 4);

    probe.TakeCalls();
    std::thread([&] { first.reset(); }).join();
    ASSERT_EQ(pLoader->CreateDenoise(first, 4), S_OK);
    EXPECT_EQ(probe.TakeText(), "Release QueryInterface");

    pLoader.reset();
    first.reset();
    EXPECT_EQ(second->Reset(), S_OK);
    second.reset();
    EXPECT_EQ(probe.nLiving, nBefore);
}

TEST(DraxilLoader, FailuresGiveNoObjectAndAreTriedAgain) {
    const CompanionFolder folder;
    const auto pLoader = std::make_shared<DraxilLoader>();
    CompanionHandle<IDenoise> handle;
    EXPECT_EQ(pLoader->CreateDenoise(handle, 5), E_POINTER);
    folder.Add("Draxil3.so", "greeter.so");
    EXPECT_EQ(pLoader->CreateDenoise(handle, 3), E_FAIL);

    Probe& probe = folder.AddProbe("Draxil5.so");
    const std::pair<const char*, HRESULT> kFailures[] = {{"DllGetClassObject", E_FAIL},
                                                         {"CreateInstance", Probe::kFailure},
                                                         {"QueryInterface", Probe::kFailure}};
    for (const auto& [szCall, hr] : kFailures) {
        probe.Fail(szCall);
        EXPECT_EQ(pLoader->CreateDenoise(handle, 5), hr) << szCall;
        EXPECT_FALSE(handle);
    }
    EXPECT_EQ(pLoader->CreateDenoise(handle, 5), S_OK);
}

TEST(DraxilLoader, WithoutMemoryAnswersSo) {
    RefuseEachAllocation([](Refusal& refusal) {
        const auto pLoader = std::make_shared<DraxilLoader>();
        CompanionHandle<IDenoise> handle;
        const auto create = [&] { return pLoader->CreateDenoise(handle, 5); };
        if (FAILED(refusal.During(create))) {
            EXPECT_EQ(create(), S_OK);
        }
        EXPECT_TRUE(handle);
    });
}

TEST(VelmorAdapter, MakesAndReleasesOnItsWorker) {
    const CompanionFolder folder;
    Probe& probe = folder.AddProbe("Velmor5.so");
    const int32_t nBefore = probe.nLiving;
    {
        const auto pAdapter = std::make_shared<VelmorLoaderAdapter>();
        ASSERT_EQ(pAdapter->SetThreadAffinity(OneProcessor(true)), S_OK);
        CompanionHandle<IVelmor> pVelmor;
        EXPECT_EQ(pAdapter->CreateIVelmor(pVelmor), S_OK);
        EXPECT_FALSE(pVelmor);

        CompanionHandle<IDenoise> first, second;
        std::thread other([&] { EXPECT_EQ(pAdapter->CreateDenoise(first), S_OK); });
        EXPECT_EQ(pAdapter->CreateDenoise(second), S_OK);
        other.join();
        EXPECT_EQ(pAdapter->CreateIVelmor(pVelmor), S_OK);
        EXPECT_TRUE(pVelmor);
        EXPECT_EQ(probe.nLiving - nBefore, 4);
    }
    EXPECT_EQ(probe.nLiving, nBefore);
    const auto calls = probe.TakeCalls();
    for (const Probe::Call& call : calls) {
        EXPECT_EQ(call.thread, calls[0].thread) << call.name;
        EXPECT_NE(call.thread, std::this_thread::get_id());
        EXPECT_EQ(call.nProcessors, 1);
    }
}

TEST(VelmorAdapter, NobodyWaitsForAWorkerThatWasRefused) {
    platform::RefuseThreads(true);
    const auto pAdapter = std::make_shared<VelmorLoaderAdapter>();
    EXPECT_EQ(pAdapter->CreateVelmorInstance(), E_FAIL);
    platform::RefuseThreads(false);
    EXPECT_EQ(pAdapter->CreateVelmorInstance(), S_OK);
}

TEST(Companions, WorkWithTheThreadsOfTheEngine) {
    const auto threads = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    };
    std::thread([&] {
        CompanionHandle<IDenoise> pDenoise;
        ASSERT_EQ(g_DraxilLoaderPtr.Get()->CreateDenoise(pDenoise, 5), S_OK);
        std::vector<uint64_t> in(2000 * 64), out(in.size());
        const DenoiseImage source{2000, 64, 16000, 1, in.data()}, result{2000, 64, 16000, 1, out.data()};
        pDenoise->SetImage(&source);
        pDenoise->SetLAmount(20);

        const auto nBefore = threads();
        g_ThreadPoolPtr.Get()->SetEnable(false);
        EXPECT_EQ(pDenoise->GetImage(&result), S_OK);
        EXPECT_LE(threads(), nBefore);
        g_ThreadPoolPtr.Get()->SetEnable(true);
        EXPECT_EQ(pDenoise->GetImage(&result), S_OK);
        EXPECT_EQ(threads() > nBefore, UsableProcessors() > 1);
    }).join();
}

}  // namespace
}  // namespace pixora::testing
