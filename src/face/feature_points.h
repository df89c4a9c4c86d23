#pragma once

#include "face/face_settings.h"
#include "tasks/mask_maker.h"

namespace pixora {

using EyePoints = FeaturePoint[5];
enum EyePoint { kLeftCorner, kLidTop, kRightCorner, kLidBottom, kPupil };

inline double Distance(const FeaturePoint& a, const FeaturePoint& b) {
    return std::hypot(a.x - b.x, a.y - b.y);
}
inline FeaturePoint Middle(const FeaturePoint& a, const FeaturePoint& b) {
    return {(a.x + b.x) / 2, (a.y + b.y) / 2};
}

// To the bit.
bool AreSamePoints(const FaceFeaturePoints& a, const FaceFeaturePoints& b);

// The faces of one buffer, in its pixels: where the host says they are, and where the last render with a face
// task has put them.
class CFeaturePointsAdjuster final : public RecordStore {
public:
    HRESULT Add(const BaseMaskInfo& record, const RecordTarget& target) override;

    // What the host has sent to another buffer, in pixels of this one.
    void TakeFrom(const CFeaturePointsAdjuster& buffer, float fHostScale) { Take(buffer.m_sent, fHostScale); }

    const FaceFeaturePointsMap& GetSrcFPtsMapRef() const { return m_source; }
    Revision GetRevision() const { return m_revision; }  // of those

    void SetWorkFeaturePoints(FaceFeaturePointsMap points) { m_work = std::move(points); }

    // In the host's coordinates, of which each pixel of the buffer spans fHostScale. An unknown face is all
    // zero; the record keeps its identifier.
    void GetWorkFeaturePoints(FaceFeaturePoints& points, int32_t nFaceID, float fHostScale) const;

private:
    void Take(const FaceFeaturePointsMap& faces, float fHostScale);

    FaceFeaturePointsMap m_sent;  // in the host's coordinates
    FaceFeaturePointsMap m_source;
    FaceFeaturePointsMap m_work;
    Revision m_revision = 0;
};

}  // namespace pixora
