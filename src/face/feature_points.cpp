/*
 * Keeps the landmarks that the host sends, both as sent and divided into pixels of the buffer, and
 * hands those of the last render back in the host's coordinates. The revision changes only when
 * the landmarks of some face do.
 */
#include "face/feature_points.h"

#include <cstring>
#include <span>

#include "masks/mask_entries.h"

namespace pixora {
namespace {

FaceFeaturePoints Divided(FaceFeaturePoints face, double dScale) {
    for (const auto group : std::initializer_list<std::span<FeaturePoint>>{
             face.reserved, face.lEye, face.rEye, face.nose, face.mouth, face.faceOutline}) {
        for (FeaturePoint& point : group) point = {point.x / dScale, point.y / dScale};
    }
    return face;
}

}  // namespace

bool AreSamePoints(const FaceFeaturePoints& a, const FaceFeaturePoints& b) {
    // Members before the reserved points do not count. Bits are compared, so 0.0 and -0.0 differ.
    constexpr size_t kFirst = offsetof(FaceFeaturePoints, reserved);
    const auto bytes = [](const FaceFeaturePoints& face) { return reinterpret_cast<const char*>(&face); };
    return std::memcmp(bytes(a) + kFirst, bytes(b) + kFirst, sizeof(a) - kFirst) == 0;
}

HRESULT CFeaturePointsAdjuster::Add(const BaseMaskInfo& record, const RecordTarget& target) {
    FaceFeaturePointsMap faces;
    for (const FaceFeaturePoints& face : EntriesOf<FaceFeaturePoints>(record))
        faces[face.nFaceID] = std::make_shared<FaceFeaturePoints>(face);
    Take(faces, target.fScale);
    return S_OK;
}

void CFeaturePointsAdjuster::Take(const FaceFeaturePointsMap& faces, float fHostScale) {
    // Copies are filled and swapped in at the end, so an exception on the way leaves both maps as
    // they were. Faces that are not sent again stay.
    FaceFeaturePointsMap sent = m_sent, source = m_source;
    bool bChanged = false;
    for (const auto& [nFaceID, pPoints] : faces) {
        auto& pKnown = sent[nFaceID];
        if (pKnown && AreSamePoints(*pKnown, *pPoints)) continue;
        pKnown = pPoints;
        source[nFaceID] = std::make_shared<FaceFeaturePoints>(Divided(*pPoints, fHostScale));
        bChanged = true;
    }
    if (!bChanged) return;
    m_sent.swap(sent);
    m_source.swap(source);
    m_revision = NewRevision();
}

void CFeaturePointsAdjuster::GetWorkFeaturePoints(FaceFeaturePoints& points, int32_t nFaceID,
                                                  float fHostScale) const {
    const int32_t nHostsID = points.nFaceID;
    const auto found = m_work.find(nFaceID);
    // Dividing by the inverse multiplies: at scale 2, pixel 50 becomes 100. The assignment
    // replaces the whole record, so the identifier is put back afterwards.
    points = found == m_work.end() ? FaceFeaturePoints() : Divided(*found->second, 1.0 / fHostScale);
    points.nFaceID = nHostsID;
}

}  // namespace pixora
