/*
 * Finds the OpenCL devices of the machine, keeps the list and the selected one, and turns that
 * selection into the OclTarget that other code works with. All of it lives in one COclEnvironment,
 * and the public functions and OclShare take its lock before they touch it. The list is made at
 * the first question; SelectOclDevice then opens a device and sets g_nOCLDevVersion, which
 * GetOclTarget reads to choose between shared memory and buffer objects. When the last OclShare
 * goes, list and selection are dropped, and the next question searches again.
 */
#include "opencl/devices.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <optional>
#include <vector>

#include "opencl/device.h"
#include "opencl/gpu_generation.h"
#include "platform/debug_output.h"
#include "runtime/configuration.h"

namespace pixora {
namespace {

constexpr cl_uint kIntel = 0x8086;
constexpr cl_int kNoPlatform = -1001;  // what the loader answers on a machine without a driver
// The place of "2.0" in the table of LevelOf. Below it GetOclTarget does not offer shared memory.
constexpr int32_t kSharedMemoryLevel = 3;

using DeviceList = std::vector<std::shared_ptr<COclDevice>>;

COclDeviceInfo ReadDeviceInfo(cl_device_id id) {
    COclDeviceInfo info;
    OCL_CHECKED(oclGetDeviceInfo(id, CL_DEVICE_TYPE, sizeof(cl_device_type), &info.oCL_DEVICE_TYPE, nullptr));
    OCL_CHECKED(
        oclGetDeviceInfo(id, CL_DEVICE_VENDOR_ID, sizeof(cl_uint), &info.oCL_DEVICE_VENDOR_ID, nullptr));
    info.oCL_DEVICE_NAME = OclText(oclGetDeviceInfo.szName, oclGetDeviceInfo, id, CL_DEVICE_NAME);
    info.oCL_DEVICE_VERSION = OclText(oclGetDeviceInfo.szName, oclGetDeviceInfo, id, CL_DEVICE_VERSION);
    cl_device_svm_capabilities capabilities = 0;
    // Not wrapped in OCL_CHECKED like the queries above: a device that refuses this question stays
    // in the list and only gets bSVMAnswered = false.
    info.bSVMAnswered = oclGetDeviceInfo(id, CL_DEVICE_SVM_CAPABILITIES, sizeof(capabilities), &capabilities,
                                         nullptr) == CL_SUCCESS;
    if (info.bSVMAnswered) info.oCL_DEVICE_SVM_CAPABILITIES = capabilities;
    return info;
}

std::vector<cl_platform_id> FindPlatforms() {
    OpenCLLoader::Load();
    cl_uint count = 0;
    // Without a runtime library the entry is empty, and calling it would throw. It is treated like
    // a loader without drivers: an empty list and no error text.
    const cl_int status = oclGetPlatformIDs ? oclGetPlatformIDs(0, nullptr, &count) : kNoPlatform;
    if (status != CL_SUCCESS) {
        if (status != kNoPlatform) platform::WriteDebugOutput("ERROR: Calc pfmCnt by oclGetPlatformIDs()\n");
        return {};
    }
    std::vector<cl_platform_id> platforms(count);
    // A count of zero returns the empty vector at once, since OpenCL rejects a request for zero
    // entries.
    if (count == 0 || oclGetPlatformIDs(count, platforms.data(), nullptr) == CL_SUCCESS) return platforms;
    platform::WriteDebugOutput("ERROR:oclGetPlatformIDs()\n");
    return {};
}

DeviceList FindDevices() {
    DeviceList devices;
    for (const cl_platform_id platform : FindPlatforms()) {
        cl_uint count = 0;
        const cl_int status = oclGetDeviceIDs(platform, CL_DEVICE_TYPE_ALL, 0, nullptr, &count);
        // A platform without devices answers with this status. It must not reach OclRequire, or it
        // would hide the devices of the other platforms.
        if (status == CL_DEVICE_NOT_FOUND) continue;
        OclRequire(status, "oclGetDeviceIDs(vPfmId[i], CL_DEVICE_TYPE_ALL, 0, 0, &devCnt)");
        if (count == 0) continue;
        std::vector<cl_device_id> ids(count);
        OclRequire(oclGetDeviceIDs(platform, CL_DEVICE_TYPE_ALL, count, ids.data(), nullptr),
                   "oclGetDeviceIDs(vPfmId[i], CL_DEVICE_TYPE_ALL, devCnt, &vDev[0], &devCnt)");
        for (const cl_device_id id : ids) {
            // The order of this list, platform by platform, gives the index that callers pass and
            // get back in nIndex.
            auto& device = *devices.emplace_back(std::make_shared<COclDevice>());
            device.id = id;
            device.info = ReadDeviceInfo(id);
        }
    }
    return devices;
}

// The "1.2" of "OpenCL 1.2 and what the maker adds".
std::string VersionOf(const COclDeviceInfo& info) {
    // The standard begins the text with "OpenCL " and a space, seven characters in all, so the
    // number starts at index 7.
    return info.oCL_DEVICE_VERSION.substr(7, 3);
}

std::optional<int32_t> LevelOf(const COclDeviceInfo& info) {
    constexpr std::string_view kVersions[] = {"1.0", "1.1", "1.2", "2.0", "2.1"};
    // The level is the index in the table: "1.2" gives 2 and "2.0" gives 3. A version that is not
    // in the table, such as "3.0", gives no level.
    const auto found = std::ranges::find(kVersions, VersionOf(info));
    if (found == std::end(kVersions)) return std::nullopt;
    return static_cast<int32_t>(found - kVersions);
}

void Open(COclDevice& device) {
    // A set m_context means that the queue exists too, because it is assigned last.
    if (device.m_context) return;
    // Held locally until the queue is made. If that throws, the context is released here and the
    // device still counts as unopened, so a later selection can try again.
    OclContext context(OclCreate(oclCreateContext, nullptr, 1, &device.id, nullptr, nullptr));
    device.m_cmdque.reset(OclCreate(oclCreateCommandQueue, context.get(), device.id, 0));
    device.m_context = std::move(context);
}

void UpdateOCLDevVersion(const COclDeviceInfo& info) {
    // An unlisted version keeps the level that was set before.
    int32_t level = LevelOf(info).value_or(g_nOCLDevVersion);
    // Only Intel devices that answered the shared memory question may reach level 3. A device of
    // another maker with "2.0" ends at min(3, 2) = 2.
    if (!info.bSVMAnswered || info.oCL_DEVICE_VENDOR_ID != kIntel)
        level = std::min(level, kSharedMemoryLevel - 1);
    g_nOCLDevVersion = level;
    // Sets g_bBroadwellOrSkylake where it applies, which GetOclTarget needs for bFineGrain.
    NoteGPUPlatform(GetIntelGPUPlatform(platform::QueryGraphicsDriver()));
    DbgLog("[MvPixora::m_fnUpdateOCLDevVersion] ocl svm cap (%d)",
           static_cast<int>(info.oCL_DEVICE_SVM_CAPABILITIES));
    DbgLog("[MvPixora::m_fnUpdateOCLDevVersion] ocl device version (%s)(%d)", VersionOf(info).c_str(), level);
}

bool HasSharedMemory(const COclDeviceInfo& info) {
    // The capability alone is not enough: each entry used with such memory must have been found in
    // the library as well.
    return (info.oCL_DEVICE_SVM_CAPABILITIES & CL_DEVICE_SVM_COARSE_GRAIN_BUFFER) && oclSVMAlloc &&
           oclSVMFree && oclEnqueueSVMMap && oclEnqueueSVMUnmap && oclSetKernelArgSVMPointer;
}

struct COclEnvironment {
    std::mutex lock;
    std::optional<DeviceList> devices;  // none: not looked for yet
    std::shared_ptr<COclDevice> selected;
    int32_t nShares = 0;

    const DeviceList& Devices() {
        // Call with the lock held. An empty result is remembered too, but if FindDevices throws,
        // nothing is stored and the next call searches again.
        if (!devices) devices = FindDevices();
        return *devices;
    }
};

// Never destroyed: threads may still render while the process exits, and the runtime may be gone by then.
COclEnvironment& GetOclEnvironment() {
    static auto& environment = *new COclEnvironment;
    return environment;
}

}  // namespace

uint32_t GetOclDeviceCount() {
    COclEnvironment& environment = GetOclEnvironment();
    const std::lock_guard lock(environment.lock);
    return static_cast<uint32_t>(environment.Devices().size());
}

void GetOclDeviceInfo(uint32_t nCount, OclDevInfo* pRecords) {
    COclEnvironment& environment = GetOclEnvironment();
    const std::lock_guard lock(environment.lock);
    for (uint32_t i = 0; i < nCount && i < environment.Devices().size(); ++i) {
        const COclDeviceInfo& info = environment.Devices()[i]->info;
        OclDevInfo& record = pRecords[i];
        record.nIndex = i;
        record.nDeviceType = info.oCL_DEVICE_TYPE;
        std::snprintf(record.name, sizeof(record.name), "%s", info.oCL_DEVICE_NAME.c_str());
        // An unknown version leaves nOCLVersion as the caller set it.
        if (const auto level = LevelOf(info)) record.nOCLVersion = *level;
    }
}

void SelectOclDevice(uint32_t nIndex) {
    COclEnvironment& environment = GetOclEnvironment();
    const std::lock_guard lock(environment.lock);
    const DeviceList& devices = environment.Devices();
    if (devices.empty()) throw std::runtime_error("[ERROR] No available OpenCL device.");
    // With three devices, index 5 passes over 5 % 3 = 2 of them and takes the third.
    size_t nToPass = nIndex % devices.size();
    for (const auto& device : devices) {
        // The type is tested first, so a device without one is skipped and does not use up a pass.
        if (static_cast<uint32_t>(device->info.oCL_DEVICE_TYPE) == 0 || nToPass-- > 0) continue;
        Open(*device);
        // Only reached when Open has not thrown, which is why a failure leaves the former
        // selection in place.
        environment.selected = device;
        break;
    }
    if (!environment.selected) throw std::runtime_error("Device not available");
    UpdateOCLDevVersion(environment.selected->info);
}

OclTarget GetOclTarget() {
    COclEnvironment& environment = GetOclEnvironment();
    const std::lock_guard lock(environment.lock);
    if (!environment.selected) return {};
    const COclDeviceInfo& info = environment.selected->info;
    constexpr auto kFineGrain = CL_DEVICE_SVM_FINE_GRAIN_BUFFER | CL_DEVICE_SVM_FINE_GRAIN_SYSTEM;
    // Worked out anew at each call, so a changed level shows in the next target, while targets
    // already handed out keep their kind of memory.
    const bool bShared = g_nOCLDevVersion >= kSharedMemoryLevel && HasSharedMemory(info);
    return {.device = environment.selected,
            .bSharedMemory = bShared,
            .bFineGrain = bShared && g_bBroadwellOrSkylake && (info.oCL_DEVICE_SVM_CAPABILITIES & kFineGrain),
            .bIntel = info.oCL_DEVICE_VENDOR_ID == kIntel};
}

OclShare::OclShare() {
    COclEnvironment& environment = GetOclEnvironment();
    const std::lock_guard lock(environment.lock);
    ++environment.nShares;
}

OclShare::~OclShare() {
    COclEnvironment& environment = GetOclEnvironment();
    const std::lock_guard lock(environment.lock);
    if (--environment.nShares > 0) return;
    // This drops only the references held here. A device lives on while an OclTarget still holds
    // it.
    environment.selected.reset();
    environment.devices.reset();
}

}  // namespace pixora
