// A layer for the OpenCL loader, which passes every call through it: it counts, fails and pretends.
#define CL_TARGET_OPENCL_VERSION 300
#include <CL/cl_layer.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <tuple>

#include "layer_testing.h"

namespace pixora::testing {
namespace {

// s_next holds the entries that the loader gave us, s_own those that it calls instead.
cl_icd_dispatch s_next, s_own;

// Memory as the host sees it while the device has its own.
struct HostSide {
    // Malloced by SVMAlloc for shared memory; for a buffer object it is the caller's own memory,
    // never freed here.
    void* pHost;
    void* pDevice;  // of shared memory
    size_t nBytes;
};

// The state behind both jobs of the layer. Watched counts and fails through MustFail and nLiving;
// the functions that pretend read the disguise and look up `apart`. Everything but nLiving is
// touched under the lock.
struct Layer final : OclLayer {
    void Disguise(const OclDisguise& wanted) override {
        Locked([&] { disguise = wanted; });
    }
    Counts Calls() override {
        return Locked([&] { return calls; });
    }
    Counts Launches() override {
        return Locked([&] { return launches; });
    }
    int LivingObjects() override { return nLiving; }
    void FailAfter(const std::string& entry, int successes) override {
        // Stored as an absolute count. After 3 calls, with 2 successes wanted, this is 5: the
        // calls that find 3 and 4 pass, the one that finds 5 fails, and later ones pass again.
        Locked([&] { failing = {entry, calls[entry] + successes}; });
    }
    void Reset() override {
        Locked([&] {
            // Counts and failure go together, because the failure is expressed in calls since the
            // last Reset.
            calls = launches = {};
            failing = {};
        });
    }

    // Counts the call.
    bool MustFail(const char* entry) {
        // Compares the count before this call, then raises it, in one step under the lock, so that
        // two threads cannot both hit the failure.
        return Locked([&] { return std::pair<std::string, int>(entry, calls[entry]++) == failing; });
    }
    OclDisguise Pretended() {
        return Locked([&] { return disguise; });
    }
    std::optional<HostSide> Apart(const void* key) {
        // Gives a copy, which the caller can use after the lock is released.
        return Locked([&] { return apart.contains(key) ? std::optional(apart[key]) : std::nullopt; });
    }

    template <class Work>
    std::invoke_result_t<Work> Locked(Work work) {
        // The mutex is not recursive: `work` must not call another method that locks. Calls into
        // the runtime stay outside too.
        const std::lock_guard guard(lock);
        return work();
    }

    std::mutex lock;
    OclDisguise disguise;
    Counts calls, launches;
    std::pair<std::string, int> failing;
    std::map<const void*, HostSide> apart;  // by buffer object, or by the host's address of a shared block
    // Atomic, because Watched changes it without taking the lock.
    std::atomic<int> nLiving{0};
};
// Never destroyed, so calls that come while the process ends still find it.
Layer& s_layer = *new Layer;

// ---- Pretending ----

cl_int Answer(const void* answer, size_t bytes, size_t room, void* value, size_t* size) {
    // Follows the queries of OpenCL: a null value asks for the size alone, and too little room
    // writes nothing.
    if (value && room < bytes) return CL_INVALID_VALUE;
    if (value) std::memcpy(value, answer, bytes);
    if (size) *size = bytes;
    return CL_SUCCESS;
}

cl_int GetDeviceInfo(cl_device_id device, cl_device_info name, size_t room, void* value, size_t* size) {
    const OclDisguise as = s_layer.Pretended();
    if (name == CL_DEVICE_VENDOR_ID) return Answer(&as.nVendorID, sizeof(cl_uint), room, value, size);
    // The size includes the closing zero, as OpenCL counts it for strings.
    if (name == CL_DEVICE_VERSION && as.version)
        return Answer(as.version->c_str(), as.version->size() + 1, room, value, size);
    // The answer of a runtime that does not know this query.
    if (name == CL_DEVICE_SVM_CAPABILITIES && !as.bAnswersOnSharedMemory) return CL_INVALID_VALUE;
    return s_next.clGetDeviceInfo(device, name, room, value, size);
}

cl_mem CreateBuffer(cl_context context, cl_mem_flags flags, size_t bytes, void* host, cl_int* status) {
    const bool bApart = (flags & CL_MEM_USE_HOST_PTR) && s_layer.Pretended().bOwnMemory;
    // Flips both flags: USE_HOST_PTR goes and COPY_HOST_PTR comes, as the standard forbids giving
    // both. The device starts with the host's contents, but later changes on either side stay
    // unseen until a map or unmap copies them.
    if (bApart) flags ^= CL_MEM_USE_HOST_PTR | CL_MEM_COPY_HOST_PTR;
    const cl_mem buffer = s_next.clCreateBuffer(context, flags, bytes, host, status);
    if (buffer && bApart) s_layer.Locked([&] { s_layer.apart[buffer] = {host, nullptr, bytes}; });
    return buffer;
}

cl_int ReleaseMemObject(cl_mem buffer) {
    // Forgotten before the release, since the runtime may give the same handle to a buffer made by
    // another thread right after.
    s_layer.Locked([&] { s_layer.apart.erase(buffer); });
    return s_next.clReleaseMemObject(buffer);
}

void* EnqueueMapBuffer(cl_command_queue queue, cl_mem buffer, cl_bool bBlocking, cl_map_flags flags,
                       size_t offset, size_t bytes, cl_uint waits, const cl_event* waitFor, cl_event* event,
                       cl_int* status) {
    const auto side = s_layer.Apart(buffer);
    if (!side)
        return s_next.clEnqueueMapBuffer(queue, buffer, bBlocking, flags, offset, bytes, waits, waitFor,
                                         event, status);
    // The map becomes a blocking read into the host's memory, whatever bBlocking says. The result
    // is the address a real mapping of a USE_HOST_PTR buffer would give, and the event is that of
    // the read.
    char* const host = static_cast<char*>(side->pHost) + offset;
    *status = s_next.clEnqueueReadBuffer(queue, buffer, CL_TRUE, offset, bytes, host, waits, waitFor, event);
    return host;
}

cl_int EnqueueUnmapMemObject(cl_command_queue queue, cl_mem buffer, void* mapped, cl_uint waits,
                             const cl_event* waitFor, cl_event* event) {
    const auto side = s_layer.Apart(buffer);
    if (!side) return s_next.clEnqueueUnmapMemObject(queue, buffer, mapped, waits, waitFor, event);
    // Writes back the whole buffer, also if only a part was mapped. It blocks, so the host's
    // memory is no longer read once this returns.
    return s_next.clEnqueueWriteBuffer(queue, buffer, CL_TRUE, 0, side->nBytes, side->pHost, waits, waitFor,
                                       event);
}

void* SVMAlloc(cl_context context, cl_svm_mem_flags flags, size_t bytes, cl_uint alignment) {
    void* const device = s_next.clSVMAlloc(context, flags, bytes, alignment);
    // Fine-grained memory is used by both sides without mapping, so there would be no moment to
    // copy it.
    if (!device || (flags & CL_MEM_SVM_FINE_GRAIN_BUFFER) || !s_layer.Pretended().bOwnMemory) return device;
    void* const host = std::malloc(bytes);
    // The caller takes the host's address for the shared one. Every entry that receives it has to
    // translate it to pDevice before the runtime sees it.
    s_layer.Locked([&] { s_layer.apart[host] = {host, device, bytes}; });
    return host;
}

void SVMFree(cl_context context, void* address) {
    const auto side = s_layer.Apart(address);
    // Erased before the memory is freed: malloc may hand the same address to another thread at
    // once, and its new record must survive.
    s_layer.Locked([&] { s_layer.apart.erase(address); });
    s_next.clSVMFree(context, side ? side->pDevice : address);
    if (side) std::free(side->pHost);
}

cl_int EnqueueSVMMap(cl_command_queue queue, cl_bool bBlocking, cl_map_flags flags, void* address,
                     size_t bytes, cl_uint waits, const cl_event* waitFor, cl_event* event) {
    const auto side = s_layer.Apart(address);
    if (!side) return s_next.clEnqueueSVMMap(queue, bBlocking, flags, address, bytes, waits, waitFor, event);
    // Always blocking, because the copy below needs the device's data to be complete.
    const cl_int status =
        s_next.clEnqueueSVMMap(queue, CL_TRUE, flags, side->pDevice, bytes, waits, waitFor, event);
    std::memcpy(address, side->pDevice, bytes);
    return status;
}

cl_int EnqueueSVMUnmap(cl_command_queue queue, void* address, cl_uint waits, const cl_event* waitFor,
                       cl_event* event) {
    const auto side = s_layer.Apart(address);
    // Copied while the runtime's memory is still mapped; after the unmap the host may not write
    // there. The call names no size, so the whole block goes.
    if (side) std::memcpy(side->pDevice, address, side->nBytes);
    return s_next.clEnqueueSVMUnmap(queue, side ? side->pDevice : address, waits, waitFor, event);
}

cl_int SetKernelArgSVMPointer(cl_kernel kernel, cl_uint index, const void* address) {
    // Only the first address of a block is a key, so that is what a kernel must be given.
    const auto side = s_layer.Apart(address);
    return s_next.clSetKernelArgSVMPointer(kernel, index, side ? side->pDevice : address);
}

// ---- Counting and failing ----

cl_int CreateKernelsInProgram(cl_program program, cl_uint room, cl_kernel* kernels, cl_uint* count) {
    const cl_int status = s_next.clCreateKernelsInProgram(program, room, kernels, count);
    // The call with null kernels only asks for the number and makes nothing. Otherwise `room` is
    // taken as the number made, so callers pass the exact count, as COclProgram does.
    if (status == CL_SUCCESS && kernels) s_layer.nLiving += room;
    return status;
}

cl_int EnqueueNDRangeKernel(cl_command_queue queue, cl_kernel kernel, cl_uint dimensions,
                            const size_t* offset, const size_t* global, const size_t* local, cl_uint waits,
                            const cl_event* waitFor, cl_event* event) {
    char name[256] = {};
    // Asked of s_next directly, so that this query does not appear in Calls.
    s_next.clGetKernelInfo(kernel, CL_KERNEL_FUNCTION_NAME, sizeof(name), name, nullptr);
    // A launch that the layer fails never gets here and is not counted.
    s_layer.Locked([&] { ++s_layer.launches[name]; });
    return s_next.clEnqueueNDRangeKernel(queue, kernel, dimensions, offset, global, local, waits, waitFor,
                                         event);
}

// Stands in for an entry. A call that succeeds changes the living objects by kLiving, and by the event it
// gives.
template <auto kEntry, int kLiving, class Function = std::remove_reference_t<decltype(s_own.*kEntry)>>
struct Watched;

// Splits the entry's type into result and arguments, so that Call has exactly the signature the
// table wants. Each entry is a class of its own, with its own name and work.
template <auto kEntry, int kLiving, class Result, class... Arguments>
struct Watched<kEntry, kLiving, Result (*)(Arguments...)> {
    static inline const char* s_szName;
    static inline Result (*s_pWork)(Arguments...);

    // The default is read from s_next at the time of the call, so s_next must be filled first.
    static void Install(const char* szName, Result (*pWork)(Arguments...) = s_next.*kEntry) {
        s_szName = szName;
        s_pWork = pWork;
        s_own.*kEntry = Call;
    }

    template <class Wanted>
    static Wanted Pick(Arguments... arguments) {
        // std::get by type compiles only if the type occurs once among the arguments. The waiting
        // list is a const cl_event* and thus not mistaken for the event that is given back.
        if constexpr ((std::is_same_v<Wanted, Arguments> || ...))
            return std::get<Wanted>(std::tuple(arguments...));
        return nullptr;
    }

    static Result Call(Arguments... arguments) {
        // Calls that are made to fail count as well.
        const bool bFail = s_layer.MustFail(s_szName);
        // For example 0 + 1 for a map that gives an event, -1 + 0 for clReleaseEvent.
        const int nMade = kLiving + (Pick<cl_event*>(arguments...) != nullptr);
        // An entry without a result, such as clSVMFree, has no way to tell a failure, so it runs
        // regardless.
        if constexpr (std::is_void_v<Result>) {
            s_layer.nLiving += nMade;
            s_pWork(arguments...);
        } else if constexpr (std::is_pointer_v<Result>) {
            // Where the entry has no status, as clSVMAlloc, the null result alone tells the
            // failure.
            if (cl_int* const status = Pick<cl_int*>(arguments...); status && bFail)
                *status = CL_OUT_OF_RESOURCES;
            const Result made = bFail ? nullptr : s_pWork(arguments...);
            if (made) s_layer.nLiving += nMade;
            return made;
        } else {
            // A failing call does not reach the runtime, so nothing is made or released and
            // nLiving stays.
            const cl_int status = bFail ? CL_OUT_OF_RESOURCES : s_pWork(arguments...);
            if (status == CL_SUCCESS) s_layer.nLiving += nMade;
            return status;
        }
    }
};

void Install() {
// The name in Calls and FailAfter is the entry's own spelling. Without a third argument the call
// goes on to s_next unchanged.
#define WATCH(entry, living, ...) \
    Watched<&cl_icd_dispatch::entry, living>::Install(#entry __VA_OPT__(, ) __VA_ARGS__)
    WATCH(clGetDeviceInfo, 0, GetDeviceInfo);
    WATCH(clCreateContext, 1);
    WATCH(clReleaseContext, -1);
    WATCH(clCreateCommandQueue, 1);
    WATCH(clReleaseCommandQueue, -1);
    WATCH(clCreateProgramWithSource, 1);
    WATCH(clBuildProgram, 0);
    WATCH(clReleaseProgram, -1);
    // 0 here, because the function itself adds as many kernels as the call made.
    WATCH(clCreateKernelsInProgram, 0, CreateKernelsInProgram);
    WATCH(clGetKernelInfo, 0);
    WATCH(clReleaseKernel, -1);
    WATCH(clSetKernelArg, 0);
    WATCH(clSetKernelArgSVMPointer, 0, SetKernelArgSVMPointer);
    WATCH(clEnqueueNDRangeKernel, 0, EnqueueNDRangeKernel);
    WATCH(clWaitForEvents, 0);
    WATCH(clReleaseEvent, -1);
    WATCH(clCreateBuffer, 1, CreateBuffer);
    WATCH(clReleaseMemObject, -1, ReleaseMemObject);
    WATCH(clEnqueueMapBuffer, 0, EnqueueMapBuffer);
    WATCH(clEnqueueUnmapMemObject, 0, EnqueueUnmapMemObject);
    WATCH(clSVMAlloc, 1, SVMAlloc);
    WATCH(clSVMFree, -1, SVMFree);
    WATCH(clEnqueueSVMMap, 0, EnqueueSVMMap);
    WATCH(clEnqueueSVMUnmap, 0, EnqueueSVMUnmap);
#undef WATCH
}

}  // namespace

#define EXPORTED extern "C" [[gnu::visibility("default")]]

// Tests load this library by the path that the loader uses too, and so reach the same s_layer.
EXPORTED OclLayer* GetOclLayer() {
    return &s_layer;
}

EXPORTED cl_int clGetLayerInfo(cl_layer_info name, size_t room, void* value, size_t* size) {
    const cl_layer_api_version version = CL_LAYER_API_VERSION_100;
    return name == CL_LAYER_API_VERSION ? Answer(&version, sizeof(version), room, value, size)
                                        : CL_INVALID_VALUE;
}

EXPORTED cl_int clInitLayer(cl_uint entries, const cl_icd_dispatch* next, cl_uint* ownEntries,
                            const cl_icd_dispatch** own) {
    *ownEntries = std::min<cl_uint>(entries, sizeof(s_own) / sizeof(void*));
    // Copies no more entries than both tables have; the rest of s_next stays null.
    std::memcpy(&s_next, next, *ownEntries * sizeof(void*));
    // Entries that Install does not watch go straight to the next layer, uncounted.
    s_own = s_next;
    Install();
    *own = &s_own;
    return CL_SUCCESS;
}

}  // namespace pixora::testing
