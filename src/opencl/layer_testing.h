// What tests can ask of the layer that stands between the engine and the OpenCL runtime.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace pixora::testing {

// What the devices pretend. The engine asks them when it looks for devices.
struct OclDisguise {
    uint32_t nVendorID = 0x8086;
    std::optional<std::string> version;
    bool bAnswersOnSharedMemory = true;

    // Memory lies apart from the host's and is copied at map and unmap, as on a graphics card. Without that,
    // a forgotten map would never show.
    bool bOwnMemory = true;
};

class OclLayer {
public:
    using Counts = std::map<std::string, int>;

    virtual void Disguise(const OclDisguise& disguise) = 0;

    // Since the last Reset: calls by the name of the entry, such as "clBuildProgram", and launches by kernel.
    virtual Counts Calls() = 0;
    virtual Counts Launches() = 0;
    int Maps() { return Calls()["clEnqueueMapBuffer"] + Calls()["clEnqueueSVMMap"]; }

    // Contexts, queues, programs, kernels, buffers, shared blocks and events that were not released.
    virtual int LivingObjects() = 0;

    // After `successes` more calls of the entry, one fails.
    virtual void FailAfter(const std::string& entry, int successes) = 0;

    // Clears the counts, and a failure that is still to come.
    virtual void Reset() = 0;

protected:
    ~OclLayer() = default;
};

}  // namespace pixora::testing
