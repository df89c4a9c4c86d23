// For tests that run on an OpenCL device: two devices of the processor, behind the layer.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <map>
#include <optional>
#include <string>

#include "opencl/devices.h"
#include "opencl/layer_testing.h"
#include "platform/module.h"
#include "runtime/configuration.h"

// The runtime's compiler leaks. What the engine leaks of the runtime's objects, the layer counts.
extern "C" [[gnu::used, gnu::visibility("default")]] inline const char* __lsan_default_suppressions() {
    return "leak:libpocl\nleak:libLLVM\nleak:libclang\nleak:liboclgrind\n";
}

// The runtimes' compiler gives threads a signal stack of its own, which the address sanitizer would try to
// unmap. And its thread-local memory can lie where the leak check takes it for an older layout, and crashes.
extern "C" [[gnu::used, gnu::visibility("default")]] inline const char* __asan_default_options() {
    return "use_sigaltstack=0:intercept_tls_get_addr=0";
}

namespace pixora::testing {

constexpr char kOclgrind[] = "/usr/lib/oclgrind/liboclgrind-rt-icd.so";

// Ask for it before the first OpenCL call of the process: the loader reads its environment once.
inline OclLayer& Layer() {
    static OclLayer* const layer = [] {
        namespace fs = std::filesystem;
        const fs::path path = platform::g_ModuleDirectory + "opencl_layer.so";
        setenv("OPENCL_LAYERS", path.c_str(), true);
        setenv("OCL_ICD_VENDORS", "pocl.icd", false);
        setenv("POCL_DEVICES", "pthread pthread", false);
        setenv("POCL_SIGFPE_HANDLER", "0", true);  // it would hide divisions by zero in the whole process
        const std::string cache = "pixora-kernel-cache." + std::to_string(getuid());  // each user's own
        setenv("POCL_CACHE_DIR", (fs::temp_directory_path() / cache).c_str(), false);
        return platform::FindEntry<OclLayer*()>(platform::LoadModule(path), "GetOclLayer")();
    }();
    return *layer;
}

// While it lives the devices stay open, so that programs are built once. Then all is as before.
class OclSession {
public:
    explicit OclSession(const OclDisguise& disguise = {}) {
        Layer().Disguise(disguise);
        Layer().Reset();
    }
    ~OclSession() {
        m_share.reset();
        g_nOCLDevVersion = 0;
        EXPECT_EQ(Layer().LivingObjects(), 0);
        Layer().Disguise({});
        Layer().Reset();
    }

    // Level 0 gives buffer objects, level 3 shared memory.
    OclTarget Select(int32_t nLevel = 0, uint32_t nDevice = 0) const {
        SelectOclDevice(nDevice);
        g_nOCLDevVersion = nLevel;
        return GetOclTarget();
    }

private:
    std::optional<OclShare> m_share{std::in_place};
};

// Runs the rest of a test in a new process with these variables set. What it writes to standard error must
// match the expression.
inline void InOwnProcess(const std::map<std::string, std::string>& variables,
                         const std::function<void()>& test, const char* errors = "^$") {
    std::map<std::string, std::optional<std::string>> before;
    for (const auto& [name, value] : variables) {
        const char* const old = std::getenv(name.c_str());
        before[name] = old ? std::optional<std::string>(old) : std::nullopt;
        setenv(name.c_str(), value.c_str(), true);
    }
    const auto runAndTell = [&] {
        test();
        const auto& result = *::testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
        std::_Exit(result.Failed());
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(runAndTell(), ::testing::ExitedWithCode(0), errors);
    for (const auto& [name, value] : before)
        value ? setenv(name.c_str(), value->c_str(), true) : unsetenv(name.c_str());
}

// Some systems don't have it.
inline bool HasOclgrind() {
    return std::filesystem::exists(kOclgrind);
}

// The same on a simulated device that tells on standard error what no sanitizer sees: a kernel that leaves
// its buffer, runs on a mapped one or races. It makes 0.2 megapixels a second.
inline void OnOclgrind(const std::function<void(const OclSession&)>& test) {
    if (!HasOclgrind()) GTEST_SKIP() << "oclgrind is not installed";
    InOwnProcess({{"OCL_ICD_VENDORS", kOclgrind}, {"OCLGRIND_DATA_RACES", "1"}},
                 [&] { test(OclSession({.bOwnMemory = false})); });
}

}  // namespace pixora::testing
