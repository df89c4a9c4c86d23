/*
 * Supplies fixed landmarks of one known face, fits them to the photo in an editor, and hands faces
 * or amounts per face to the engine's structures. Those structures hold bare pointers into
 * vectors, so the vectors have to outlive each use.
 */
#include "face_tools.h"

namespace pixora::host {

FaceFeaturePoints PortraitFace(int32_t faceID, FeaturePoint shift, FeaturePoint scale) {
    const auto at = [&](double x, double y) {
        // The shift comes before the scale, so it counts in sample pixels: x = 193 with shift 10
        // and scale 2 gives 406.
        return FeaturePoint{(x + shift.x) * scale.x, (y + shift.y) * scale.y};
    };
    return {.nFaceID = faceID,
            .lEye = {at(193, 100), at(202, 96), at(212, 103), at(202, 105), at(203, 100)},
            .rEye = {at(236, 104), at(247, 99), at(258, 104), at(247, 107), at(246, 103)},
            .nose = {at(212, 126), at(224, 128), at(236, 128), at(223, 134)},
            .mouth = {at(203, 139), at(244, 141), at(223, 140), {}, {}, at(223, 155)},
            .faceOutline = {at(222, 178), at(196, 166), at(247, 168), at(185, 151), at(262, 153),
                            at(181, 125), at(182, 138), at(269, 129), at(266, 141)}};
}

FaceFeaturePoints FindFace(const Editor& e, int32_t faceID, double toTheRight) {
    return PortraitFace(faceID, {toTheRight, 0}, {e.Width() / 512.0, e.Height() / 512.0});
}

FeaturePointsInfo PointsRecord(const std::vector<FaceFeaturePoints>& faces) {
    FeaturePointsInfo record;
    record.pMaskEntries = faces.data();
    record.nMaskEntryCount = static_cast<int32_t>(faces.size());
    return record;
}

void PushFaces(Editor& e, TaskID id, std::vector<FaceAmount> amounts) {
    e.task.eTaskID = id;
    FaceEffectSetting& setting = *FaceSetting(e.task);
    setting.pArray = amounts.data();
    setting.nArraySize = static_cast<int32_t>(amounts.size());
    e.Push(id);
    // The amounts die with this call while e.task lives on, so its pointer is cleared, but only
    // after Push has read it.
    setting = {};
}

}  // namespace pixora::host
