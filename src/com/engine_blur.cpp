// Giving back the memory that lens blur keeps.
#include "com/engine_buffers.h"
#include "effects/detail/lens_blur.h"

namespace pixora {
namespace {

// The blurred blocks, and the object that made them.
HRESULT ReleaseLensBlur(CImage* pImage) {
    return pImage->WithRenderer([](Renderer& renderer, const RenderRequest&) {
        Kept& kept = renderer.Services().buffer;
        kept.Get<CDataCacheManager>().ClearCache(TASK_LENS_BLUR_MASK);
        return LOG_HR(kept.Get<CLensBlurControl>().ReleaseBuffers());
    });
}

}  // namespace

HRESULT CPixora::ReleaseLensBlurBuffers(int32_t lImageID, int32_t lBufferID) {
    const HostCall call(this, __func__, lImageID, lBufferID);
    return call.Run([&] { return WithBuffer(call, lImageID, lBufferID, ReleaseLensBlur); });
}

HRESULT CPixora::ReleaseAllLensBlurBuffers() {
    return Guarded([&] {
        const std::lock_guard engineLock(m_csLock);
        const auto images = [&] {
            const std::lock_guard lock(m_csState);
            return m_mapImage;
        }();
        for (const auto& [lImageID, pMasterImage] : images) {
            for (const auto& pImage : pMasterImage->AllImages()) ReleaseLensBlur(pImage.get());
            pMasterImage->ReleaseTaskProcessors();
        }
        m_EffectHandler.m_fnReleaseAllEffects();
        return S_OK;
    });
}

}  // namespace pixora
