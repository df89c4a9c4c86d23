// The OpenCL devices of the machine and the one that is selected, for all engine objects of the process. Any
// thread may call. The functions throw what OclGuarded catches.
#pragma once

#include <cstdint>
#include <memory>

#include "pixora/results.h"

namespace pixora {

struct COclDevice;

// These three load the runtime and look for devices, if that has not happened since the last shutdown.
uint32_t GetOclDeviceCount();

// Fills as many records as there are devices, at most nCount.
void GetOclDeviceInfo(uint32_t nCount, OclDevInfo* pRecords);

// The index counts round. Sets the OpenCL level. Where the device cannot be opened, the selection stays.
void SelectOclDevice(uint32_t nIndex);

// Where OpenCL work goes: a device and the kind of memory it is given. Keeps the device alive.
struct OclTarget {
    std::shared_ptr<COclDevice> device;
    bool bSharedMemory = false;  // shared virtual memory instead of buffer objects
    bool bFineGrain = false;     // host and device can also use such memory without maps, and fast
    bool bIntel = false;

    explicit operator bool() const { return device != nullptr; }
    bool operator==(const OclTarget&) const = default;
};

// The selected device as the level has it now; empty without one. Loads nothing and never throws.
OclTarget GetOclTarget();

// Held by each engine object that has had OpenCL on. With the last one, devices and their programs go and
// nothing is selected any more.
class OclShare {
public:
    OclShare();
    ~OclShare();
    OclShare(const OclShare&) = delete;
};

}  // namespace pixora
