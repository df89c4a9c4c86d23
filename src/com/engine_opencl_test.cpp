// The OpenCL devices as a host lists and selects them.

#include <fstream>

#include "com/engine_testing.h"
#include "opencl/opencl_testing.h"

namespace pixora {
namespace {

namespace fs = std::filesystem;
using namespace testing;

// A refused property is reported as a test failure, but EXPECT_EQ lets the caller go on.
void Set(IPixora2& engine, int32_t nProperty, int32_t nValue) {
    EXPECT_EQ(engine.ConfigProperty(nProperty, sizeof(nValue), &nValue), S_OK);
}

EnginePtr MakeOpenCLEngine() {
    EnginePtr engine = MakeEngine();
    Set(*engine, PROPERTY_OPENCL, 1);
    return engine;
}

HRESULT Select(IPixora2& engine, uint32_t nIndex) {
    const OclDevInfo record{.nIndex = nIndex};
    return engine.SelectDevice(&record);
}

uint32_t CountDevices(IPixora2& engine) {
    // Starts at a number that no test here expects, so a call that succeeds without writing the
    // count is noticed.
    uint32_t nCount = 99;
    EXPECT_EQ(engine.GetDeviceCount(&nCount), S_OK);
    return nCount;
}

// The directory exists as long as the object does. Being a path itself, it can be joined with file
// names and handed over as an environment value.
struct Folder : fs::path {
    explicit Folder(const std::string& name) : fs::path(platform::g_ModuleDirectory + name) {
        fs::create_directory(*this);
    }
    ~Folder() { fs::remove_all(*this); }
};

TEST(OpenCLDevices, AreListedAndSelected) {
    const OclSession session;
    const EnginePtr engine = MakeEngine();
    EXPECT_EQ(CountDevices(*engine), 2u);
    // Three records are offered for two devices. The third must still hold its 7 afterwards, which
    // shows that the call stops at the device count.
    std::vector<OclDevInfo> records(3, {.nIndex = 7, .nOCLVersion = -1});
    EXPECT_EQ(engine->GetDeviceInfo(3, records.data()), S_OK);
    for (const uint32_t i : {0, 1}) {
        EXPECT_EQ(records[i].nIndex, i);
        EXPECT_EQ(records[i].nDeviceType, 2u);
        EXPECT_EQ(records[i].nOCLVersion, -1) << "OpenCL 3.0 has no level";
        EXPECT_THAT(records[i].name, ::testing::ContainsRegex("^(pthread|cpu)-"));
    }
    EXPECT_EQ(records[2].nIndex, 7u);

    EXPECT_EQ(Select(*engine, 1), S_OK);
    EXPECT_EQ(engine->SelectDevice(nullptr), S_OK);
    EXPECT_FALSE(GetOclTarget()) << "the switch is off";

    Set(*engine, PROPERTY_OPENCL, 1);
    // Index 5 lies past the two devices, yet it succeeds and gives the same target as index 1. The
    // second selection finds that target in place, hence a single clCreateContext.
    EXPECT_EQ(Select(*engine, 5), S_OK);
    const OclTarget second = GetOclTarget();
    EXPECT_EQ(Select(*engine, 1), S_OK);
    EXPECT_EQ(GetOclTarget(), second);
    EXPECT_EQ(Layer().Calls()["clCreateContext"], 1);

    // Whichever of the two entries fails, the selection reports it and the earlier target stays in
    // use.
    for (const char* const entry : {"clCreateContext", "clCreateCommandQueue"}) {
        Layer().FailAfter(entry, 0);
        EXPECT_EQ(Select(*engine, 0), PIXORA_E_OPENCL);
        EXPECT_EQ(GetOclTarget(), second);
    }
    EXPECT_EQ(Select(*engine, 0), S_OK);
    EXPECT_NE(GetOclTarget(), second);

    EXPECT_EQ(engine->GetDeviceCount(nullptr), E_POINTER);
    EXPECT_EQ(engine->GetDeviceInfo(1, nullptr), E_POINTER);
    EXPECT_EQ(engine->SelectDevice(nullptr), E_POINTER);
}

TEST(OpenCLDevices, AFailedSearchIsMadeAgain) {
    const OclSession session;
    const EnginePtr engine = MakeEngine();
    uint32_t nCount = 99;
    // The search breaks off part way and the count is set to 0. The next question has to search
    // again instead of repeating the failure.
    Layer().FailAfter("clGetDeviceInfo", 3);
    EXPECT_EQ(engine->GetDeviceCount(&nCount), PIXORA_E_OPENCL);
    EXPECT_EQ(nCount, 0u);
    EXPECT_EQ(CountDevices(*engine), 2u);
}

TEST(OpenCLDevices, SetTheLevel) {
    // Versions 1.2 and 2.0 lead to level 2, and 2.1 to level 4, or to 2 with the flag off. For 3.0
    // the level that was set before stays, 1 as 1 and 3 as 3, but with 0x10DE a 3 drops to 2. A
    // version that cannot be read fails the selection and leaves the level alone.
    const struct {
        OclDisguise device;
        int32_t nBefore, nAfter;
        HRESULT hr = S_OK;
    } cases[] = {
        {{0x8086, "OpenCL 1.2 x"}, 0, 2}, {{0x10DE, "OpenCL 2.0 x"}, 0, 2},
        {{0x8086, "OpenCL 2.1 x"}, 0, 4}, {{0x8086, "OpenCL 2.1 x", false}, 0, 2},
        {{0x8086, "OpenCL 3.0 x"}, 1, 1}, {{0x8086, "OpenCL 3.0 x"}, 3, 3},
        {{0x10DE, "OpenCL 3.0 x"}, 3, 2}, {{0x8086, "Open"}, 1, 1, PIXORA_E_OPENCL},
    };
    for (const auto& [device, nBefore, nAfter, hr] : cases) {
        const OclSession session(device);
        const EnginePtr engine = MakeOpenCLEngine();
        Set(*engine, PROPERTY_OPENCL_LEVEL, nBefore);
        EXPECT_EQ(Select(*engine, 0), hr);
        EXPECT_EQ(g_nOCLDevVersion, nAfter) << *device.version;
        EXPECT_EQ(GetOclTarget().bSharedMemory, nAfter >= 3);
    }
}

TEST(OpenCLDevices, APlatformWithoutAnyHidesNoOthers) {
    if (!HasOclgrind()) GTEST_SKIP() << "oclgrind is not installed";
    const Folder vendors("two vendors");
    fs::copy_file("/etc/OpenCL/vendors/pocl.icd", vendors / "a.icd", fs::copy_options::skip_existing);
    std::ofstream(vendors / "b.icd") << kOclgrind << '\n';
    // One vendor offers a platform with no devices, so the single device counted must come from
    // the other. The variables are set for a new process, because a loader that has already looked
    // for its vendors would not look again.
    InOwnProcess({{"OCL_ICD_VENDORS", vendors}, {"POCL_DEVICES", "none"}},
                 [] { EXPECT_EQ(CountDevices(*MakeEngine()), 1u); });
}

// Having no device is a valid answer to the count, but an error for the selection. The switch must
// be on, since with it off a selection succeeds without a target.
void ExpectNoDevice() {
    const EnginePtr engine = MakeOpenCLEngine();
    EXPECT_EQ(CountDevices(*engine), 0u);
    EXPECT_EQ(Select(*engine, 0), PIXORA_E_OPENCL);
}

TEST(OpenCLDevices, NoneWithoutAPlatform) {
    const Folder vendors("no vendors");
    InOwnProcess({{"OCL_ICD_VENDORS", vendors}}, ExpectNoDevice);
}

TEST(OpenCLDevices, NoneWithoutTheLibrary) {
    const Folder libraries("no library");
    // The name is right but the content is no library, so loading fails here and does not go on to
    // an installed copy.
    std::ofstream(libraries / "libOpenCL.so.1") << "The search ends at this file.";
    InOwnProcess({{"LD_LIBRARY_PATH", libraries}}, ExpectNoDevice);
}

}  // namespace
}  // namespace pixora
