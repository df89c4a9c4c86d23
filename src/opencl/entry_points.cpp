/*
 * Loads the runtime's entries once per process and ends the waits on queued commands. Wait passes
 * a failure on; Forget, which the destructor uses, only logs it.
 */
#include "opencl/entry_points.h"

#include <mutex>
#include <utility>

#include "platform/module.h"

namespace pixora {

void OpenCLLoader::Load() {
    static std::once_flag loaded;
    std::call_once(loaded, [] {
        const platform::Module library = platform::LoadSystemModule("libOpenCL.so.1");
#define OCL_LOAD(name) ocl##name.pFunction = platform::FindEntry<decltype(cl##name)>(library, "cl" #name);
        OCL_ENTRIES(OCL_LOAD)
#undef OCL_LOAD
    });
}

void OclEvent::Wait() {
    if (!m_event) return;
    OCL_CHECKED(oclWaitForEvents(1, &m_event));
    // Emptied before the release, so the destructor finds nothing left to wait for.
    OclReleaser<oclReleaseEvent>()(std::exchange(m_event, nullptr));
}

void OclEvent::Forget() {
    if (!m_event) return;
    if (oclWaitForEvents) OclCheck(oclWaitForEvents(1, &m_event));
    OclReleaser<oclReleaseEvent>()(std::exchange(m_event, nullptr));
}

}  // namespace pixora
