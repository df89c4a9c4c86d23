// The functions of the OpenCL runtime. Nothing links against it, so the module loads on machines without one.
// Only files of this folder include this header.
#pragma once

#define CL_TARGET_OPENCL_VERSION 200
#define CL_USE_DEPRECATED_OPENCL_1_1_APIS
#define CL_USE_DEPRECATED_OPENCL_1_2_APIS
#include <CL/cl.h>

#include <memory>
#include <string>
#include <type_traits>

#include "opencl/status.h"

namespace pixora {

// clang-format off
#define OCL_ENTRIES(X) \
    X(GetPlatformIDs) X(GetPlatformInfo) X(GetDeviceIDs) X(GetDeviceInfo) X(CreateContext) \
    X(ReleaseContext) X(CreateCommandQueue) X(ReleaseCommandQueue) X(RetainKernel) X(ReleaseKernel) \
    X(SetKernelArg) X(EnqueueNDRangeKernel) X(CreateProgramWithSource) X(BuildProgram) \
    X(GetProgramBuildInfo) X(CreateKernelsInProgram) X(GetKernelInfo) X(GetKernelWorkGroupInfo) \
    X(ReleaseProgram) X(CreateBuffer) X(EnqueueReadBuffer) X(EnqueueMapBuffer) X(EnqueueUnmapMemObject) \
    X(CreateImage2D) X(EnqueueReadImage) X(EnqueueMapImage) X(RetainMemObject) X(ReleaseMemObject) \
    X(WaitForEvents) X(GetEventProfilingInfo) X(ReleaseEvent) X(SetKernelArgSVMPointer) X(SVMAlloc) \
    X(SVMFree) X(EnqueueSVMMap) X(EnqueueSVMUnmap) X(CreateUserEvent) X(SetUserEventStatus) X(Flush)
// clang-format on

// Is called like its function. Where the runtime lacks that, the call is an OpenCL failure.
template <class Function>
struct OclEntry;

template <class Result, class... Arguments>
struct OclEntry<Result(Arguments...)> {
    const char* const szName;
    Result (*pFunction)(Arguments...) = nullptr;

    explicit operator bool() const { return pFunction != nullptr; }
    Result operator()(Arguments... arguments) const {
        if (!pFunction) throw std::runtime_error(szName);
        return pFunction(arguments...);
    }
};

#define OCL_DECLARE(name) inline constinit OclEntry<decltype(cl##name)> ocl##name{"ocl" #name};
OCL_ENTRIES(OCL_DECLARE)
#undef OCL_DECLARE

struct OpenCLLoader {
    // Fills the entries, once. The library then stays, since its threads outlive every object.
    static void Load();
};

// Owns one reference to an object of the runtime. A release that fails is only logged.
template <auto& kRelease>
struct OclReleaser {
    void operator()(auto* object) const {
        OclSucceeded(kRelease ? kRelease(object) : CL_INVALID_OPERATION, kRelease.szName);
    }
};
template <class Handle, auto& kRelease>
using OclObject = std::unique_ptr<std::remove_pointer_t<Handle>, OclReleaser<kRelease>>;

using OclContext = OclObject<cl_context, oclReleaseContext>;
using OclQueue = OclObject<cl_command_queue, oclReleaseCommandQueue>;
using OclProgram = OclObject<cl_program, oclReleaseProgram>;
using OclKernel = OclObject<cl_kernel, oclReleaseKernel>;
using OclBuffer = OclObject<cl_mem, oclReleaseMemObject>;

// Calls an entry that answers what it made and tells its status through its last argument.
template <class Entry, class... Arguments>
auto OclCreate(const Entry& create, Arguments... arguments) {
    cl_int status = CL_SUCCESS;
    const auto made = create(arguments..., &status);
    OclRequire(status == CL_SUCCESS && !made ? CL_OUT_OF_RESOURCES : status, create.szName);
    return made;
}

// A text of any length, from an entry whose last three arguments are size, value and size of the answer.
template <class Entry, class... Arguments>
std::string OclText(const char* call, const Entry& query, Arguments... arguments) {
    size_t size = 0;
    OclRequire(query(arguments..., 0, nullptr, &size), call);
    std::string text(size + 1, '\0');
    OclRequire(query(arguments..., size + 1, text.data(), nullptr), call);
    return text.c_str();
}

// The end of a queued command. It waits for that when it goes, so that no command outlives its memory.
class OclEvent {
public:
    OclEvent() = default;
    OclEvent(const OclEvent&) = delete;
    ~OclEvent() { Forget(); }

    // For the command to write its event into; the one before has ended by then.
    cl_event* Next() {
        Forget();
        return &m_event;
    }
    void Wait();
    void Forget();  // waits too, but only logs a failure

private:
    cl_event m_event = nullptr;
};

}  // namespace pixora
