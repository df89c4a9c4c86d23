/*
 * Works out which rectangle of the picture each face needs. The constructor stores one warp area
 * for each face, and GetRelatedFaces compares these to find the faces that must be considered
 * together.
 */
#include "face/face_areas.h"

#include "face/eye_bags.h"
#include "face/eye_enlarge.h"
#include "face/face_thinning.h"
#include "pixel/places.h"
#include "runtime/rect.h"

namespace pixora {

CFaceBeautifyROIInformation::CFaceBeautifyROIInformation(const FaceFeaturePointsMap& faces,
                                                         const MVRECT& picture) {
    for (const auto& [nFaceID, pPoints] : faces) {
        const std::optional<FaceZone> zone = FaceZone::Of(*pPoints, picture);
        m_warpAreas[nFaceID] =
            Union(CEyeEnlarge::GetEyesRect(*pPoints, picture), zone ? zone->rcWarp : MVRECT());
    }
}

std::vector<int32_t> CFaceBeautifyROIInformation::GetRelatedFaces(int32_t nFaceID) const {
    std::vector<int32_t> related;
    const MVRECT& own = GetWarpArea(nFaceID);
    for (const auto& [nOtherID, area] : m_warpAreas) {
        // The face is matched by its ID, so it is listed even if its own area is empty.
        if (nOtherID == nFaceID || Meet(own, area)) related.push_back(nOtherID);
    }
    return related;
}

MVRECT CFaceBeautifyROIInformation::GetEyesArea(const FaceFeaturePoints& face, const MVRECT& picture) {
    MVRECT area = Union(BloatInfo(face.lEye).WarpArea(picture), BloatInfo(face.rEye).WarpArea(picture));
    // The frames depend on the feather, which is taken from a default setting here, not from the
    // face's actual one.
    for (const auto& frame : EyeFrame::Of(face, CSingleFaceEyeBagRemovalSetting().dFeather, picture)) {
        if (frame) area = Union(area, frame->rectMask);
    }
    return GrowWithin(area, 2, picture);
}

}  // namespace pixora
