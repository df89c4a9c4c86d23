// Masks, face points and warps: what tasks refer to.
#include "com/engine_buffers.h"
#include "com/host_checks.h"

namespace pixora {

// Masks sent this way go to the CMasterImage, with lBufferID passed along, and not through
// WithBuffer. The picture is looked up before the pointer is checked, so an unknown picture wins
// over a null pMaskInfo.
HRESULT CPixora::Image_AddEffectInfo(int32_t lImageID, int32_t lBufferID, const BaseMaskInfo* pMaskInfo) {
    return HostCall(this, __func__, lImageID, lBufferID).Run([&]() -> HRESULT {
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) return UnknownPicture(lImageID);
        CHECK_PTR(pMaskInfo);
        CHECK_HR(CheckRecord(*pMaskInfo));
        CHECK_HR(pMasterImage->AddEffectInfo(lBufferID, *pMaskInfo));
        return S_OK;
    });
}

// Unlike the BaseMaskInfo overload, this one hands the record to the CImage of a single buffer,
// which WithBuffer keeps alive until the work is done.
HRESULT CPixora::Image_AddEffectInfo(int32_t lImageID, int32_t lBufferID, const EffectInfo* pEffectInfo) {
    const HostCall call(this, __func__, lImageID, lBufferID);
    return call.Run([&] {
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            CHECK_PTR(pEffectInfo);
            CHECK_HR(CheckRecord(*pEffectInfo));
            CHECK_HR(pImage->AddEffectInfo(*pEffectInfo));
            return S_OK;
        });
    });
}

HRESULT CPixora::Image_ClearAllEffectInfo(int32_t lImageID, int32_t lBufferID) {
    return HostCall(this, __func__, lImageID, lBufferID).Run([&] {
        const auto pMasterImage = FindImage(lImageID);
        return pMasterImage ? LOG_HR(pMasterImage->ClearAllEffectInfo(lBufferID)) : UnknownPicture(lImageID);
    });
}

// pParam is handed on as it came, since its meaning goes with effectID. The mask tests pass the
// address of an int32_t mask identifier for MASK_TYPE_BRUSH and expect E_POINTER for null.
HRESULT CPixora::Image_ClearEffectInfo(int32_t lImageID, int32_t lBufferID, int32_t effectID,
                                       const void* pParam) {
    return HostCall(this, __func__, lImageID, lBufferID).Run([&] {
        const auto pMasterImage = FindImage(lImageID);
        return pMasterImage ? LOG_HR(pMasterImage->ClearEffectInfo(lBufferID, effectID, pParam))
                            : UnknownPicture(lImageID);
    });
}

// Only the pointer is checked here. Whether masks of the record's type can be cleared is for
// CMasterImage to say: the tests expect E_INVALIDARG for MASK_TYPE_SELECTION.
HRESULT CPixora::Image_ClearEffectInfo(int32_t lImageID, int32_t lBufferID,
                                       const BaseMaskClearInfo* pMaskClearInfo) {
    return HostCall(this, __func__, lImageID, lBufferID).Run([&]() -> HRESULT {
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) return UnknownPicture(lImageID);
        CHECK_PTR(pMaskClearInfo);
        CHECK_HR(pMasterImage->ClearEffectInfo(lBufferID, *pMaskClearInfo));
        return S_OK;
    });
}

}  // namespace pixora
