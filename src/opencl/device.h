// One OpenCL device. Only files of this folder include this header; others know it as an OclTarget.
#pragma once

#include <array>
#include <string>

#include "opencl/entry_points.h"
#include "opencl/programs.h"

namespace pixora {

using OclSizes = std::array<size_t, 3>;

// clang-format off
#define OCL_DEVICE_VALUES(X) \
    X(cl_device_type, CL_DEVICE_TYPE) X(cl_uint, CL_DEVICE_ADDRESS_BITS) X(cl_bool, CL_DEVICE_AVAILABLE) \
    X(cl_bool, CL_DEVICE_COMPILER_AVAILABLE) X(cl_bool, CL_DEVICE_ENDIAN_LITTLE) \
    X(cl_bool, CL_DEVICE_ERROR_CORRECTION_SUPPORT) X(std::string, CL_DEVICE_EXTENSIONS) \
    X(cl_ulong, CL_DEVICE_GLOBAL_MEM_CACHE_SIZE) \
    X(cl_device_mem_cache_type, CL_DEVICE_GLOBAL_MEM_CACHE_TYPE) \
    X(cl_uint, CL_DEVICE_GLOBAL_MEM_CACHELINE_SIZE) X(cl_ulong, CL_DEVICE_GLOBAL_MEM_SIZE) \
    X(cl_bool, CL_DEVICE_IMAGE_SUPPORT) X(size_t, CL_DEVICE_IMAGE2D_MAX_HEIGHT) \
    X(size_t, CL_DEVICE_IMAGE2D_MAX_WIDTH) X(size_t, CL_DEVICE_IMAGE3D_MAX_DEPTH) \
    X(size_t, CL_DEVICE_IMAGE3D_MAX_HEIGHT) X(size_t, CL_DEVICE_IMAGE3D_MAX_WIDTH) \
    X(cl_ulong, CL_DEVICE_LOCAL_MEM_SIZE) X(cl_device_local_mem_type, CL_DEVICE_LOCAL_MEM_TYPE) \
    X(cl_uint, CL_DEVICE_MAX_CLOCK_FREQUENCY) X(cl_uint, CL_DEVICE_MAX_COMPUTE_UNITS) \
    X(cl_uint, CL_DEVICE_MAX_CONSTANT_ARGS) X(cl_ulong, CL_DEVICE_MAX_CONSTANT_BUFFER_SIZE) \
    X(cl_ulong, CL_DEVICE_MAX_MEM_ALLOC_SIZE) X(size_t, CL_DEVICE_MAX_PARAMETER_SIZE) \
    X(cl_uint, CL_DEVICE_MAX_READ_IMAGE_ARGS) X(cl_uint, CL_DEVICE_MAX_SAMPLERS) \
    X(size_t, CL_DEVICE_MAX_WORK_GROUP_SIZE) X(cl_uint, CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS) \
    X(OclSizes, CL_DEVICE_MAX_WORK_ITEM_SIZES) X(cl_uint, CL_DEVICE_MAX_WRITE_IMAGE_ARGS) \
    X(cl_uint, CL_DEVICE_MEM_BASE_ADDR_ALIGN) X(cl_uint, CL_DEVICE_MIN_DATA_TYPE_ALIGN_SIZE) \
    X(std::string, CL_DEVICE_NAME) X(cl_platform_id, CL_DEVICE_PLATFORM) \
    X(cl_uint, CL_DEVICE_PREFERRED_VECTOR_WIDTH_CHAR) X(cl_uint, CL_DEVICE_PREFERRED_VECTOR_WIDTH_SHORT) \
    X(cl_uint, CL_DEVICE_PREFERRED_VECTOR_WIDTH_INT) X(cl_uint, CL_DEVICE_PREFERRED_VECTOR_WIDTH_LONG) \
    X(cl_uint, CL_DEVICE_PREFERRED_VECTOR_WIDTH_FLOAT) X(cl_uint, CL_DEVICE_PREFERRED_VECTOR_WIDTH_DOUBLE) \
    X(std::string, CL_DEVICE_PROFILE) X(size_t, CL_DEVICE_PROFILING_TIMER_RESOLUTION) \
    X(std::string, CL_DEVICE_VENDOR) X(cl_uint, CL_DEVICE_VENDOR_ID) X(std::string, CL_DEVICE_VERSION) \
    X(std::string, CL_DRIVER_VERSION) X(cl_device_fp_config, CL_DEVICE_SINGLE_FP_CONFIG) \
    X(cl_command_queue_properties, CL_DEVICE_QUEUE_PROPERTIES)
// clang-format on

// What a device tells about itself. Each value is named as its query with a leading o.
struct COclDeviceInfo {
#define OCL_DECLARE(Type, name) Type o##name{};
    OCL_DEVICE_VALUES(OCL_DECLARE)
#undef OCL_DECLARE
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
