/*
 * Turns kernel files into built programs and finds kernels in them by name. The cache loads a file
 * at the first request for one of its kernels, puts the common source in front and builds both as
 * one program. COclProgram then collects all kernels of the program with their limits, so later
 * requests are mere lookups.
 */
#include "opencl/programs.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

#include "opencl/device.h"
#include "opencl/scramble.h"
#include "platform/module.h"

namespace pixora {
namespace {

std::string LoadSource(const std::string& file, bool bScrambled) {
    std::filesystem::path path = platform::g_ModuleDirectory + "OCLKernels/" + file;
    // "blur.cl" is then read from "blur.ecl"; callers and the error message keep the plain name.
    if (bScrambled) path.replace_extension(".ecl");
    std::ifstream stream(path, std::ios::binary);
    std::string text(std::istreambuf_iterator<char>(stream), {});
    // A missing file and an empty one end alike, since both give no text.
    if (text.empty()) throw std::runtime_error("File not found: " + file);
    if (bScrambled) Scramble(text);
    return text;
}

}  // namespace

COclProgram::COclProgram(const COclDevice& device, const std::string& source) {
    const char* text = source.c_str();
    m_progrm.reset(OclCreate(oclCreateProgramWithSource, device.m_context.get(), 1, &text, nullptr));
    // Not checked by OCL_CHECKED, because the build log has to be fetched before the throw.
    if (oclBuildProgram(m_progrm.get(), 0, nullptr, nullptr, nullptr, nullptr) != CL_SUCCESS) {
        OclLog("clGetProgramBuildInfo=%s\n", OclText(oclGetProgramBuildInfo.szName, oclGetProgramBuildInfo,
                                                     m_progrm.get(), device.id, CL_PROGRAM_BUILD_LOG)
                                                 .c_str());
        throw std::runtime_error("[ERROR] clBuildProgram FAILED\n");
    }

    cl_uint count = 0;
    OCL_CHECKED(oclCreateKernelsInProgram(m_progrm.get(), 0, nullptr, &count));
    if (count == 0) return;
    std::vector<cl_kernel> handles(count);
    OCL_CHECKED(oclCreateKernelsInProgram(m_progrm.get(), count, handles.data(), nullptr));
    // The vector owns all handles before the first query, so a failure midway still releases the
    // remaining kernels.
    for (OclKernel& kernel : std::vector<OclKernel>(handles.begin(), handles.end())) {
        const cl_kernel krl = kernel.get();
        COclKernel& record =
            m_kernels[OclText(oclGetKernelInfo.szName, oclGetKernelInfo, krl, CL_KERNEL_FUNCTION_NAME)];
        record.m_kernel = std::move(kernel);
        OCL_CHECKED(
            oclGetKernelInfo(krl, CL_KERNEL_NUM_ARGS, sizeof(cl_uint), &record.oCL_KERNEL_NUM_ARGS, nullptr));
        OCL_CHECKED(oclGetKernelWorkGroupInfo(krl, device.id, CL_KERNEL_WORK_GROUP_SIZE, sizeof(size_t),
                                              &record.oCL_KERNEL_WORK_GROUP_SIZE, nullptr));
    }
}

COclKernel& COclProgram::GetKernel(std::string_view name) {
    const auto found = m_kernels.find(name);
    // An unknown name gives the shared m_nullKernel, not an exception.
    return found == m_kernels.end() ? m_nullKernel : found->second;
}

COclKernel& COclProgramCache::GetKernel(const OclKernelName& name) {
    // Held during the build as well: threads that want the same file wait and then share one
    // program.
    const std::lock_guard lock(m_lock);
    auto found = m_programs.find(name.szFile);
    if (found == m_programs.end()) {
        const std::string own = LoadSource(name.szFile, name.bScrambled);
        // The #line makes the compiler's messages count from the first line of the file itself,
        // not of the common part.
        const std::string source = LoadSource("common.cl", true) + "\n#line 1\n" + own;
        found = m_programs.try_emplace(name.szFile, m_device, source).first;
    }
    return found->second.GetKernel(name.szKernel);
}

}  // namespace pixora
