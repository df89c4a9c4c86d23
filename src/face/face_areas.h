#pragma once

#include <map>
#include <vector>

#include "face/face_settings.h"

namespace pixora {

// The part of a picture that belongs to each face, by its points as they were sent.
class CFaceBeautifyROIInformation {
public:
    CFaceBeautifyROIInformation(const FaceFeaturePointsMap& faces, const MVRECT& picture);

    // All that its warps can change or read.
    const MVRECT& GetWarpArea(int32_t nFaceID) const { return m_warpAreas.at(nFaceID); }

    // The face itself, and those whose warp areas overlap its own.
    std::vector<int32_t> GetRelatedFaces(int32_t nFaceID) const;

    // All that a face needs while it is not thinned.
    static MVRECT GetEyesArea(const FaceFeaturePoints& face, const MVRECT& picture);

private:
    std::map<int32_t, MVRECT> m_warpAreas;
};

}  // namespace pixora
