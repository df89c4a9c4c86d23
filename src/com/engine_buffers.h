// For the files of the engine object whose methods work on a buffer of a picture.
#pragma once

#include "com/engine_object.h"
#include "pipeline/master_image.h"
#include "runtime/configuration.h"
#include "runtime/performance_center.h"

namespace pixora {

// Files the times that are taken meanwhile under an image buffer.
class PerformanceRun {
public:
    PerformanceRun(int32_t lImageID, int32_t lBufferID) : m_bEnabled(s_lEnablePerf) {
        if (m_bEnabled) g_PerformanceCenter.Begin(lImageID, lBufferID);
    }
    ~PerformanceRun() {
        if (m_bEnabled) g_PerformanceCenter.End();
    }
    PerformanceRun(const PerformanceRun&) = delete;
    PerformanceRun& operator=(const PerformanceRun&) = delete;

private:
    const bool m_bEnabled;
};

template <class Work>
HRESULT CPixora::WithBuffer(const HostCall& call, int32_t lImageID, int32_t lBufferID, Work work) {
    const auto pMasterImage = FindImage(lImageID);
    if (!pMasterImage) return UnknownPicture(lImageID);
    const auto pImage = pMasterImage->GetImage(lBufferID);
    if (pImage) return work(pImage.get());
    DbgLog("%s ID: (%d) Buffer ID: (%d) fail..", call.Method(), lImageID, lBufferID);
    return E_INVALIDARG;
}

}  // namespace pixora
