// Where the face effects have moved points to, and where they came from.
#include <map>

#include "com/engine_buffers.h"
#include "com/host_checks.h"
#include "face/eye_enlarge.h"
#include "face/face_thinning.h"

namespace pixora {
namespace {

// The first entry of the face counts.
int32_t AmountOf(const FaceEffectSetting* pSetting, int32_t nFaceID) {
    // A null setting ends the loop before it starts and yields 0, the same as a face without an
    // entry, so callers need no null check.
    for (int32_t i = 0; pSetting && i < pSetting->nArraySize; ++i) {
        if (pSetting->pArray[i].nFaceID == nFaceID) return pSetting->pArray[i].nAmount;
    }
    return 0;
}

// Carries the point through thinning and eye enlargement, one face after another, on a local copy.
// The host's point is written only after the last face, so E_INVALIDARG on the way leaves it as it
// was.
HRESULT QueryOriginalFeaturePoint(const MVRECT& picture, const OriginalFeaturePointQuery& query) {
    std::map<int32_t, const FaceFeaturePoints*> faces;
    const auto* const pEntries =
        static_cast<const FaceFeaturePoints*>(query.pFeaturePointsInfo->pMaskEntries);
    // A repeated nFaceID overwrites the earlier entry, and the map then visits the faces in
    // ascending order: entries for 3, 1, 3 are handled as 1, then the second 3. The order matters
    // because each face starts from the point that the previous one left.
    for (int32_t i = 0; i < query.pFeaturePointsInfo->nMaskEntryCount; ++i)
        faces[pEntries[i].nFaceID] = pEntries + i;

    FeaturePoint point = *query.pPt_InOut;
    for (const auto& [nFaceID, pFPts] : faces) {
        // An amount of 0 or less skips the zone check too, so a face without a zone fails the
        // query only if thinning applies to it.
        if (const int32_t nAmount = AmountOf(query.pFaceThinning, nFaceID); nAmount > 0) {
            const std::optional<FaceZone> zone = FaceZone::Of(*pFPts, picture);
            if (!zone) return E_INVALIDARG;
            point = LiquifyFilter(*zone).Query_FaceThinningPoint(nAmount, point);
        }
        if (const int32_t nAmount = AmountOf(query.pEyeEnlarge, nFaceID); nAmount > 0) {
            // The left eye takes the point as the right eye left it, so swapping these lines can
            // change the answer.
            point = BloatInfo(pFPts->rEye).Query_EyeEnlargePoint(nAmount, point, picture);
            point = BloatInfo(pFPts->lEye).Query_EyeEnlargePoint(nAmount, point, picture);
        }
    }
    *query.pPt_InOut = point;
    return S_OK;
}

}  // namespace

HRESULT CPixora::Query_FinalFeaturePoints(int32_t lImageID, int32_t lBufferID, FaceFeaturePoints* pFPTs,
                                          int32_t nFaceID) {
    const HostCall call(this, __func__, lImageID, lBufferID);
    return call.Run([&] {
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            CHECK_PTR(pFPTs);
            return pImage->WithRenderer([&](Renderer& renderer, const RenderRequest&) {
                const auto& faces = renderer.Services().buffer.Get<CFeaturePointsAdjuster>();
                faces.GetWorkFeaturePoints(*pFPTs, nFaceID, renderer.Source().fHostScale);
                return S_OK;
            });
        });
    });
}

HRESULT CPixora::Query_OriginalFeaturePoint(int32_t nWidth, int32_t nHeight,
                                            const OriginalFeaturePointQuery* pQOriFPtSetting) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        CHECK_PTR(pQOriFPtSetting);
        CHECK_HR(CheckRecord(*pQOriFPtSetting));
        if (nWidth < 1 || nHeight < 1) return E_INVALIDARG;
        return QueryOriginalFeaturePoint({0, 0, nWidth, nHeight}, *pQOriFPtSetting);
    });
}

}  // namespace pixora
