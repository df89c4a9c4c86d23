#include <stdlib.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "com/engine_testing.h"
#include "runtime/kernel_testing.h"
#include "runtime/log.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

// What the store says holds for the whole process, so each test takes it back.
class EngineConfiguration : public ::testing::Test {
protected:
    EngineConfiguration() { setenv("PIXORA_REGISTRY", m_file.c_str(), 1); }
    ~EngineConfiguration() override {
        Store({{"EnableCacheData", 2}, {"EnableOCL", 2}, {"EnableMultiThread", 2}});
        testing::MakeEngine();
        std::filesystem::remove(m_file);
        unsetenv("PIXORA_REGISTRY");
    }

    void Store(std::initializer_list<std::pair<const char*, int>> values) {
        std::ofstream file(m_file);
        file << "Windows Registry Editor Version 5.00\n\n"
                "[HKEY_LOCAL_MACHINE\\SOFTWARE\\Morvane\\Common\\MvPixora]\n";
        for (const auto& [szName, nValue] : values)
            file << '"' << szName << "\"=dword:0000000" << nValue << '\n';
    }

    static HRESULT Set(IPixora2& engine, int32_t nPropertyID, int32_t nValue) {
        return engine.ConfigProperty(nPropertyID, sizeof(nValue), &nValue);
    }

    // The properties that change, as the log has them.
    static std::string ChangesOf(IPixora2& engine, int32_t nPropertyID, int32_t nValue, HRESULT expected) {
        s_lDumpDebugMsg = 1;
        ::testing::internal::CaptureStderr();
        EXPECT_EQ(Set(engine, nPropertyID, nValue), expected) << nPropertyID;
        s_lDumpDebugMsg = 0;
        std::istringstream log(::testing::internal::GetCapturedStderr());
        std::string changes;
        for (std::string line; std::getline(log, line);) {
            if (line.starts_with("[Pixora] Set ")) changes += line.substr(13) + '\n';
        }
        return changes;
    }

    const std::filesystem::path m_file =
        std::filesystem::temp_directory_path() / ("pixora_configuration_test." + std::to_string(getpid()));
};

TEST_F(EngineConfiguration, TheStoreFixesProperties) {
    Store({{"EnableCacheData", 1}});
    const auto pEngine = testing::MakeEngine();
    EXPECT_EQ(ChangesOf(*pEngine, PROPERTY_CACHE_DATA, 0, S_OK), "");
    EXPECT_EQ(ChangesOf(*pEngine, PROPERTY_ALL_CACHES, 1, S_OK),
              "cache image enable (1)\nfast mask enable (1)\n");
    EXPECT_EQ(ChangesOf(*pEngine, 10, 1, E_INVALIDARG), "");

    Store({{"EnableCacheData", 2}});
    const auto pLater = testing::MakeEngine();
    EXPECT_EQ(ChangesOf(*pLater, PROPERTY_CACHE_DATA, 1, S_OK), "cache data enable (1)\n");
}

TEST_F(EngineConfiguration, TheStoreReachesTheServicesOfAnEngine) {
    // With OpenCL off, the argument is not looked at.
    const auto hasOpenCL = [](auto& engine) { return engine.SelectDevice(nullptr) == E_POINTER; };
    Store({{"EnableOCL", 1}, {"EnableMultiThread", 0}});
    const auto pEngine = testing::MakeEngine();
    EXPECT_EQ(Set(*pEngine, PROPERTY_OPENCL, 0), S_OK);
    EXPECT_EQ(Set(*pEngine, PROPERTY_MULTI_THREAD, 1), S_OK);
    EXPECT_TRUE(hasOpenCL(*pEngine));
    EXPECT_FALSE(g_ThreadPoolPtr.Get()->IsEnabled());

    Store({{"EnableOCL", 2}, {"EnableMultiThread", 2}});
    const auto pLater = testing::MakeEngine();
    EXPECT_FALSE(hasOpenCL(*pLater));
    EXPECT_TRUE(g_ThreadPoolPtr.Get()->IsEnabled());
    EXPECT_EQ(Set(*pLater, PROPERTY_OPENCL, 1), S_OK);
    EXPECT_EQ(Set(*pLater, PROPERTY_MULTI_THREAD, 0), S_OK);
    EXPECT_TRUE(hasOpenCL(*pLater));
    EXPECT_FALSE(g_ThreadPoolPtr.Get()->IsEnabled());
}

TEST_F(EngineConfiguration, TheStoreLowersTheInstructionSetAndNeverRaisesIt) {
    using enum InstructionSet;
    const testing::SwitchesRestored restored;
    const InstructionSet best = CurrentInstructionSet();
    for (const auto& [szName, highest] :
         {std::pair("EnableAVX512", Avx2), {"EnableAVX2", Sse41}, {"EnableSIMD", Plain}}) {
        testing::UseBestInstructionSet();
        for (const int nValue : {0, 1}) {
            Store({{szName, nValue}});
            testing::MakeEngine();
            EXPECT_EQ(CurrentInstructionSet(), std::min(best, highest)) << szName << ' ' << nValue;
        }
    }
}

TEST_F(EngineConfiguration, WorkersComeBack) {
    const auto pEngine = testing::MakeEngine();
    const auto pool = g_ThreadPoolPtr.Get();
    const int32_t nAll = pool->WorkerCount();
    EXPECT_EQ(Set(*pEngine, PROPERTY_MAX_THREADS, nAll), E_FAIL);
    EXPECT_EQ(Set(*pEngine, PROPERTY_MAX_THREADS, 1), nAll > 1 ? S_OK : E_FAIL);
    EXPECT_EQ(pool->WorkerCount(), 1);
    EXPECT_EQ(Set(*pEngine, PROPERTY_MAX_THREADS, 0), S_OK);
    EXPECT_EQ(pool->WorkerCount(), nAll);

    const auto nProcessor = static_cast<int32_t>(testing::OneProcessor(true));
    EXPECT_EQ(Set(*pEngine, PROPERTY_THREAD_AFFINITY, nProcessor), S_OK);
    EXPECT_EQ(Set(*pEngine, PROPERTY_THREAD_AFFINITY, 0), S_OK);
}

TEST_F(EngineConfiguration, RefusesWhatItDoesNotKnow) {
    const auto pEngine = testing::MakeEngine();
    for (const int32_t nPropertyID : {-1, 0, 10, 15, 20, 24}) {
        EXPECT_EQ(Set(*pEngine, nPropertyID, 1), E_INVALIDARG) << nPropertyID;
    }
    const int64_t nValue = 0;
    for (const int32_t nPropertyID : {PROPERTY_THREADED_KERNELS, PROPERTY_MAX_THREADS}) {
        EXPECT_EQ(pEngine->ConfigProperty(nPropertyID, sizeof(nValue), &nValue), E_FAIL);
        EXPECT_EQ(pEngine->ConfigProperty(nPropertyID, sizeof(int32_t), nullptr), E_POINTER);
    }
    EXPECT_TRUE(s_bEnableSBMT);
}

TEST_F(EngineConfiguration, VideoModeChangesWhatARecordMeans) {
    const auto pEngine = testing::MakeEngine();
    TrTaskInfo info;
    info.eTaskID = TASK_HDR;
    info.hdrSetting.nHdrParam1 = 1;
    EXPECT_EQ(pEngine->PushTask(&info), S_OK);
    EXPECT_EQ(Set(*pEngine, PROPERTY_VIDEO_MODE, 1), S_OK);
    EXPECT_EQ(pEngine->PushTask(&info), S_OK);
    for (const auto& [nIndex, eTaskID] : {std::pair(0, TASK_HDR), {1, TASK_VELMOR_HDR}, {2, TASK_HDR}}) {
        EXPECT_EQ(pEngine->GetTask(nIndex, &info), S_OK);
        EXPECT_EQ(info.eTaskID, eTaskID);
    }
}

}  // namespace
}  // namespace pixora
