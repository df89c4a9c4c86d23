// Giving back the memory that lens blur keeps.
#include "com/engine_buffers.h"

namespace pixora {

HRESULT CPixora::ReleaseLensBlurBuffers(int32_t lImageID, int32_t lBufferID) {
    const HostCall call(__func__, lImageID, lBufferID);
    return call.Run([&] {
        return m_fnWithBuffer(call, lImageID, lBufferID,
                              [](CImage* pImage) { return LOG_HR(pImage->ReleaseLensBlurBuffers()); });
    });
}

// The engine object's lock keeps renders away from the engines that go.
HRESULT CPixora::ReleaseAllLensBlurBuffers() {
    return Guarded([&] {
        const std::lock_guard engineLock(m_csLock);
        const auto images = [&] {
            const std::lock_guard lock(m_csState);
            return m_mapImage;
        }();
        for (const auto& [lImageID, pMasterImage] : images) {
            pMasterImage->ReleaseLensBlurBuffers();
            pMasterImage->ReleaseTaskProcessors();
        }
        m_EffectHandler.m_fnReleaseAllEffects();
        return S_OK;
    });
}

}  // namespace pixora
