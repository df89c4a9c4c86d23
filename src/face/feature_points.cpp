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
    constexpr size_t kFirst = offsetof(FaceFeaturePoints, reserved);
    const auto bytes = [](const FaceFeaturePoints& face) { return reinterpret_cast<const char*>(&face); };
    return std::memcmp(bytes(a) + kFirst, bytes(b) + kFirst, sizeof(a) - kFirst) == 0;
}

HRESULT CFeaturePointsAdjuster::Add(const BaseMaskInfo& record, const RecordTarget& target) {
    Prepare(record, target)();
    return S_OK;
}

std::function<void()> CFeaturePointsAdjuster::Prepare(const BaseMaskInfo& record,
                                                      const RecordTarget& target) {
    FaceFeaturePointsMap source = m_source;
    bool bChanged = false;
    for (const FaceFeaturePoints& sent : EntriesOf<FaceFeaturePoints>(record)) {
        const FaceFeaturePoints face = Divided(sent, target.fScale);
        auto& known = source[face.nFaceID];
        if (known && AreSamePoints(*known, face)) continue;
        known = std::make_shared<FaceFeaturePoints>(face);
        bChanged = true;
    }
    return [this, source = std::move(source), bChanged]() mutable {
        m_source.swap(source);
        if (bChanged) m_revision = NewRevision();
    };
}

void CFeaturePointsAdjuster::GetWorkFeaturePoints(FaceFeaturePoints& points, int32_t nFaceID,
                                                  float fHostScale) const {
    const int32_t nHostsID = points.nFaceID;
    const auto found = m_work.find(nFaceID);
    points = found == m_work.end() ? FaceFeaturePoints() : Divided(*found->second, 1.0 / fHostScale);
    points.nFaceID = nHostsID;
}

}  // namespace pixora
