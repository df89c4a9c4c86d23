// One OpenCL device. Only files of this folder include this header; others know it as an OclTarget.
#pragma once

#include <string>

#include "opencl/entry_points.h"
#include "opencl/programs.h"

namespace pixora {

// What the engine wants to know of a device. Each value is named as its query with a leading o.
struct COclDeviceInfo {
    cl_device_type oCL_DEVICE_TYPE = 0;
    std::string oCL_DEVICE_NAME;
    cl_uint oCL_DEVICE_VENDOR_ID = 0;
    std::string oCL_DEVICE_VERSION;
    cl_device_svm_capabilities oCL_DEVICE_SVM_CAPABILITIES = 0;
    bool bSVMAnswered = false;  // devices before OpenCL 2.0 do not know the question
};

// Lives as long as anybody works with it, even beyond the shutdown.
struct COclDevice {
    cl_device_id id = nullptr;
    COclDeviceInfo info;

    // Made when the device is first selected, and the same from then on.
    OclContext m_context;
    OclQueue m_cmdque;  // in order, and shared by all threads

    COclProgramCache programs{*this};
};

}  // namespace pixora
