#pragma once

#include <array>
#include <optional>

#include "face/feature_points.h"
#include "face/radial_warp.h"
#include "tasks/task_table.h"

namespace pixora {

// The ellipse of a face: about the middle of its outer eye corners, tilted with them, through the farther
// cheek and the chin. Distances in it are squared, and 1 on the ellipse.
struct FaceZone {
    // None unless it is an ellipse that holds the eye corners and the mouth.
    static std::optional<FaceZone> Of(const FaceFeaturePoints& face, const MVRECT& picture);

    MVRECT picture;
    MVRECT rcWarp;  // the part of the picture in which pixels may move
    double dCenterX, dCenterY;
    double dRadiusX, dRadiusY;
    double dSine, dCosine;
    double dInnerRadius;  // the distance of the farthest eye corner or mouth point
    double dChinX;        // upright, as is the next
    double dMouthY;

    // As if the eyes were level.
    FeaturePoint Upright(const FeaturePoint& point) const;
    double DistanceOf(const FeaturePoint& upright) const;

    friend bool operator==(const FaceZone&, const FaceZone&) = default;
};

// How strongly the points of a zone are drawn in: not at all up to eyes and mouth, most in a ring over cheeks
// and jaw, less at the chin, above the mouth and near the border of the picture.
class LiquifyFilter {
public:
    explicit LiquifyFilter(const FaceZone& zone);

    const FaceZone& Zone() const { return m_zone; }

    double Weight(const FeaturePoint& point) const;  // 0 to 1
    uint16_t MaskValue(int32_t x, int32_t y) const;

    // Where the thinned face reads a point from.
    FeaturePoint Query_FaceThinningPoint(int32_t nAmount, const FeaturePoint& point) const;

    friend bool operator==(const LiquifyFilter& a, const LiquifyFilter& b) { return a.m_zone == b.m_zone; }

private:
    static constexpr int32_t kSteps = 250;

    FaceZone m_zone;
    std::array<double, kSteps + 1> m_ring;
};

// How the thinning of one face moves points.
struct ThinningWarp {
    LiquifyFilter filter;
    int32_t nAmount;

    // An estimate: by the shift that is found where the point starts.
    FeaturePoint Move(const FeaturePoint& point) const;

    // Moves the outline of this face or of a neighbour.
    void UpdateFeaturePoints(FaceFeaturePoints& face) const;

    friend bool operator==(const ThinningWarp&, const ThinningWarp&) = default;
};

class CFaceThinning final : public CBaseEffect {
public:
    CFaceThinning() : CBaseEffect(false) {}

    // For all of `area`.
    HRESULT GenerateFaceMask(const FaceZone& zone, const MVRECT& area, WarpWeights& weights) const;

    // Both buffers show the rectangle of the weights.
    HRESULT ApplyWarp(const PixelBuffer& in, const PixelBuffer& out, const FaceZone& zone,
                      const WarpWeights& weights, int32_t nAmount) const;
};

TaskRows FaceThinningTasks();

}  // namespace pixora
