// The pictures that a host has set, and their buffers.
#include "com/engine_object.h"
#include "com/host_checks.h"
#include "pipeline/master_image.h"
#include "runtime/check.h"

namespace pixora {

// The shared_ptr keeps the picture alive for the caller even if another thread takes it out of the
// map right after. m_csState is not recursive, so code that already holds it must not call this.
std::shared_ptr<CMasterImage> CPixora::FindImage(int32_t lImageID) {
    const std::lock_guard lock(m_csState);
    const auto found = m_mapImage.find(lImageID);
    return found == m_mapImage.end() ? nullptr : found->second;
}

template <class Buffer>
HRESULT CPixora::RegisterImage(const HostCall& call, int32_t lImageID, const Buffer* pBufferData,
                               float fScale) {
    return call.Run([&]() -> HRESULT {
        CHECK_PTR(pBufferData);
        CHECK_HR(CheckRecord(*pBufferData));
        if (!IsScale(fScale)) return E_INVALIDARG;
        // m_csLock comes before m_csState here and in both release calls; the reverse order in one
        // place could deadlock. Holding it from the lookup to the insertion keeps a second
        // registration of lImageID from slipping in between.
        const std::lock_guard engineLock(m_csLock);
        if (FindImage(lImageID)) {
            DbgLog("There is a picture (%d) already.", lImageID);
            return E_INVALIDARG;
        }
        DbgLog("Set image scale ratio, fscale = %+.6f", fScale);

        // A property that changes meanwhile reaches the image either here or through the map.
        const std::lock_guard lock(m_csState);
        m_mapImage[lImageID] = std::make_shared<CMasterImage>(
            ImageProperty{*pBufferData, fScale, m_PropertyBlock, &m_EffectHandler});
        return S_OK;
    });
}

// The temporary HostCall lives until the whole return expression is done, so the reference that
// RegisterImage takes stays valid throughout.
HRESULT CPixora::SetImage(int32_t lImageID, const BufferData* pBufferData, const float& fScale) {
    return RegisterImage(HostCall(this, __func__, lImageID), lImageID, pBufferData, fScale);
}

HRESULT CPixora::SetImageChunk(int32_t lImageID, const BufferDataChunk* pBufferData, const float& fScale) {
    return RegisterImage(HostCall(this, __func__, lImageID), lImageID, pBufferData, fScale);
}

// Adds a buffer to a picture that must already be registered. lBufferID and fRatio are left for
// CMasterImage to judge through its HRESULT.
template <class Buffer>
HRESULT CPixora::RegisterRatio(const HostCall& call, int32_t lImageID, int32_t lBufferID, float fRatio,
                               const Buffer* pRatioBuffer) {
    return call.Run([&]() -> HRESULT {
        CHECK_PTR(pRatioBuffer);
        CHECK_HR(CheckRecord(*pRatioBuffer));
        const std::lock_guard engineLock(m_csLock);
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) {
            DbgLog("RegisterImageRatio image fail, cannot find image (%d)!", lImageID);
            return E_INVALIDARG;
        }
        CHECK_HR(pMasterImage->RegisterRatio(lBufferID, fRatio, *pRatioBuffer));
        return S_OK;
    });
}

HRESULT CPixora::RegisterImageRatio(int32_t lImageID, int32_t lBufferID, float fRatio,
                                    const BufferData* pRatioBuffer) {
    return RegisterRatio(HostCall(this, __func__, lImageID, lBufferID), lImageID, lBufferID, fRatio,
                         pRatioBuffer);
}

HRESULT CPixora::RegisterImageRatioChunk(int32_t lImageID, int32_t lBufferID, float fRatio,
                                         const BufferDataChunk* pRatioBuffer) {
    return RegisterRatio(HostCall(this, __func__, lImageID, lBufferID), lImageID, lBufferID, fRatio,
                         pRatioBuffer);
}

HRESULT CPixora::UnregisterImageRatio(int32_t lImageID, int32_t lBufferID) {
    return HostCall(this, __func__, lImageID, lBufferID).Run([&]() -> HRESULT {
        // Held across lookup and removal, so the buffer does not go away under a render.
        const std::lock_guard engineLock(m_csLock);
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) {
            DbgLog("UnregisterImageRatio image fail, cannot find image (%d)!", lImageID);
            return E_INVALIDARG;
        }
        CHECK_HR(pMasterImage->UnregisterRatio(lBufferID));
        return S_OK;
    });
}

HRESULT CPixora::ReleaseImage(int32_t lImageID) {
    return HostCall(this, __func__, lImageID).Run([&]() -> HRESULT {
        const std::lock_guard engineLock(m_csLock);
        std::unique_lock lock(m_csState);
        const auto released = m_mapImage.extract(lImageID);  // ends before the engine lock is given back
        // Lookups by other threads need only m_csState, so it is given back before UnregisterAll
        // runs and they do not wait for that.
        lock.unlock();
        if (!released.empty()) {
            // Called outright, because another thread may still hold a shared_ptr from FindImage,
            // and then dropping the map's share would not end the picture.
            released.mapped()->UnregisterAll();
            return S_OK;
        }
        DbgLog("Release image fail, cannot find image (0x%.8x)!", static_cast<uint32_t>(lImageID));
        return E_INVALIDARG;
    });
}

HRESULT CPixora::ReleaseAllImage() {
    return HostCall(this, __func__).Run([&]() -> HRESULT {
        const std::lock_guard engineLock(m_csLock);
        // Declared after engineLock and before lock, so on return the pictures end while m_csLock
        // is still held but m_csState is free. With an empty map the loop does nothing and the
        // answer is S_OK, unlike ReleaseImage for an unknown identifier.
        decltype(m_mapImage) released;
        std::unique_lock lock(m_csState);
        released.swap(m_mapImage);
        lock.unlock();
        for (const auto& entry : released) entry.second->UnregisterAll();
        return S_OK;
    });
}

}  // namespace pixora
