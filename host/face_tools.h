// The few lines with which a photo program tells the engine of faces.
#pragma once

#include <vector>

#include "editor.h"

namespace pixora::host {

// The face of samples/portrait.jpg, which has 512 x 512 pixels: moved within those, and then scaled.
FaceFeaturePoints PortraitFace(int32_t faceID, FeaturePoint shift = {}, FeaturePoint scale = {1, 1});

// That face at the size of the photo. A photo program has it from its face detector.
FaceFeaturePoints FindFace(const Editor& e, int32_t faceID, double toTheRight = 0);

// The record only looks at the faces.
FeaturePointsInfo PointsRecord(const std::vector<FaceFeaturePoints>& faces);

// One of the three face tasks, with an amount for each face.
void PushFaces(Editor& e, TaskID id, std::vector<FaceAmount> amounts);

}  // namespace pixora::host
