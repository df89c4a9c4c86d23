// Kernel files and what is built from them. Only files of this folder include this header.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "opencl/entry_points.h"
#include "opencl/kernel.h"

namespace pixora {

struct COclDevice;

// A kernel of a built program. Its arguments are state of the runtime's object, which all threads share.
struct COclKernel {
    OclKernel m_kernel;  // none in the record that stands for an unknown name
    cl_uint oCL_KERNEL_NUM_ARGS = 0;
    size_t oCL_KERNEL_WORK_GROUP_SIZE = 0;
    std::mutex lock;  // held from the first argument until the kernel is queued
};

// A kernel file as it was built for one device, with all its kernels.
class COclProgram {
public:
    COclProgram(const COclDevice& device, const std::string& source);

    // For an unknown name a record that takes no argument.
    COclKernel& GetKernel(std::string_view name);

private:
    OclProgram m_progrm;
    std::map<std::string, COclKernel, std::less<>> m_kernels;
    COclKernel m_nullKernel;
};

// The programs of one device. Each is built when it is first asked for; a failure is not remembered.
class COclProgramCache {
public:
    explicit COclProgramCache(const COclDevice& device) : m_device(device) {}

    // The record lives as long as the device.
    COclKernel& GetKernel(const OclKernelName& name);

private:
    const COclDevice& m_device;
    std::mutex m_lock;
    std::map<std::string, COclProgram, std::less<>> m_programs;
};

}  // namespace pixora
