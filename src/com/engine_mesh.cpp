// Questions about the meshes of a picture. They wait for no render.
#include "com/engine_buffers.h"
#include "com/host_checks.h"
#include "warp/warp_store.h"

namespace pixora {
namespace {

// The reference points into the picture, so the caller has to keep its shared_ptr while using it.
// Being const, it lets the queries read the warps but not change them.
const CWarpingContainer& WarpsOf(CMasterImage& image) {
    return image.KeptByPicture().Get<CWarpingContainer>();
}

}  // namespace

HRESULT CPixora::Mesh_QueryMeshTable(int32_t lImageID, MeshTableInfo* pMeshTable) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        // The shared_ptr alone keeps the picture alive during the query, so it may be released
        // meanwhile without m_csLock being held here.
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) return UnknownPicture(lImageID);
        CHECK_PTR(pMeshTable);
        CHECK_HR(CheckRecord(*pMeshTable));
        return WarpsOf(*pMasterImage).CopyMeshTable(pMasterImage->FullPicture(), *pMeshTable);
    });
}

// nWarpMeshID and nRadius go on as they came; the container answers for them. pMeshPoint is passed
// as a writable reference, so the result comes back in the host's own record.
HRESULT CPixora::Mesh_QueryValidMeshPoint(int32_t lImageID, int32_t nWarpMeshID, int32_t nRadius,
                                          MeshPoint* pMeshPoint) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) return UnknownPicture(lImageID);
        CHECK_PTR(pMeshPoint);
        return WarpsOf(*pMasterImage)
            .QueryValidMeshPoint(pMasterImage->FullPicture(), nWarpMeshID, nRadius, *pMeshPoint);
    });
}

HRESULT CPixora::Mesh_IsEnableAddMeshPoint(int32_t lImageID, int32_t nWarpMeshID, const MeshPoint* pMeshPoint,
                                           int32_t nRadius, int32_t* pbIsEnable) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) return UnknownPicture(lImageID);
        CHECK_PTR(pMeshPoint);
        CHECK_PTR(pbIsEnable);
        bool bIsEnable = false;
        const HRESULT hr = WarpsOf(*pMasterImage)
                               .QueryEnableAddMeshPoint(pMasterImage->FullPicture(), nWarpMeshID, nRadius,
                                                        *pMeshPoint, bIsEnable);
        // The local bool becomes 0 or 1 in the host's int32_t, and only on success; after a
        // failure *pbIsEnable keeps its old value.
        if (SUCCEEDED(hr)) *pbIsEnable = bIsEnable;
        return hr;
    });
}

}  // namespace pixora
