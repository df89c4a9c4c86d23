#pragma once

#include <optional>

#include "face/feature_points.h"
#include "face/radial_warp.h"
#include "tasks/task_table.h"

namespace pixora {

// The circle through the corners of an eye. Within it the picture is magnified, most in the middle.
struct BloatInfo {
    explicit BloatInfo(const EyePoints& eye);

    double dCenterX, dCenterY, dRadius;

    MVRECT WarpArea(const MVRECT& picture) const;

    // Where the enlarged eye reads a point from.
    FeaturePoint Query_EyeEnlargePoint(int32_t nAmount, const FeaturePoint& point,
                                       const MVRECT& picture) const;

    // About where a point goes; none if it stays.
    std::optional<FeaturePoint> Move(int32_t nAmount, const FeaturePoint& point) const;

    friend bool operator==(const BloatInfo&, const BloatInfo&) = default;
};

// How the eyes of one face move points.
struct EyeWarp {
    EyeWarp(const FaceFeaturePoints& face, int32_t amount)
        : left(face.lEye), right(face.rEye), nAmount(amount) {}

    BloatInfo left, right;
    int32_t nAmount;

    FeaturePoint Move(const FeaturePoint& point) const;

    // Moves lids and pupils; the corners stay.
    void UpdateFeaturePoints(FaceFeaturePoints& face) const;

    friend bool operator==(const EyeWarp&, const EyeWarp&) = default;
};

class CEyeEnlarge final : public CBaseEffect {
public:
    CEyeEnlarge() : CBaseEffect(false) {}

    // As wide as the corners of both eyes and as high as their circles, which stick out at the sides of
    // tilted eyes.
    static MVRECT GetEyesRect(const FaceFeaturePoints& face, const MVRECT& picture);

    // For the part of the eye within `area`.
    HRESULT GenerateWarpMask(const BloatInfo& eye, const MVRECT& area, WarpWeights& weights) const;

    // Writes the rectangle of the weights; both buffers show `area`.
    HRESULT ApplyBloat(const PixelBuffer& in, const PixelBuffer& out, const MVRECT& area,
                       const BloatInfo& eye, const WarpWeights& weights, int32_t nAmount) const;
};

TaskRows EyeEnlargeTasks();

}  // namespace pixora
