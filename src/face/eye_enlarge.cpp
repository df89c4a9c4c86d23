/*
 * Magnifies each eye inside the circle through its two corners by letting every pixel read from
 * nearer the centre. GenerateWarpMask turns the circle into weights that leave the amount out, and
 * ApplyBloat scales these by the amount and warps the pixels. Query_EyeEnlargePoint computes the
 * same pull for a single point, and BloatInfo::Move searches for its inverse, so that feature
 * points can follow the picture. The pixel path and both point paths share one falloff table,
 * indexed by squared distance, so a change to its scale or rounding must reach all three.
 */
#include "face/eye_enlarge.h"

#include <array>

#include "face/face_task.h"
#include "pixel/places.h"
#include "runtime/copy_plane.h"
#include "runtime/each_row.h"
#include "runtime/round.h"

namespace pixora {
namespace {

constexpr int32_t kSteps = 250;        // of the squared distance, from the centre to the circle
constexpr double kFullWeight = 26214;  // at amount 100 the middle reads from 0.4 of the way to the centre

// Entry i holds the falloff at i / 250 of the squared radius, which spares a square root for each
// pixel. There is no entry 250, so an index must be checked or clamped before use.
const std::array<double, kSteps>& FalloffTable() {
    static const auto table = [] {
        std::array<double, kSteps> values;
        for (int32_t i = 0; i < kSteps; ++i) values[i] = Falloff(static_cast<double>(i) / kSteps);
        return values;
    }();
    return table;
}

// Turns a stored weight into a share of the distance to the centre: at amount 100 the top weight
// gives 26214 / 65535 = 0.4, at amount 50 it gives 0.2.
double Strength(int32_t nAmount) {
    return nAmount / 100.0 / 65535;
}

}  // namespace

BloatInfo::BloatInfo(const EyePoints& eye)
    : dCenterX(Middle(eye[kLeftCorner], eye[kRightCorner]).x),
      dCenterY(Middle(eye[kLeftCorner], eye[kRightCorner]).y),
      dRadius(Distance(eye[kLeftCorner], eye[kRightCorner]) / 2) {}

// The edges are cut to whole pixels and then pushed out by one, as GenerateWarpMask rounds the
// centre and so may shift the circle by up to half a pixel. With centre 100.6 and radius 20.3 the
// sides 80.3 and 120.9 become 79 and 121.
MVRECT BloatInfo::WarpArea(const MVRECT& picture) const {
    return PixelsWithin(picture, std::trunc(dCenterX - dRadius) - 1, std::trunc(dCenterY - dRadius) - 1,
                        std::trunc(dCenterX + dRadius) + 1, std::trunc(dCenterY + dRadius) + 1);
}

FeaturePoint BloatInfo::Query_EyeEnlargePoint(int32_t nAmount, const FeaturePoint& point,
                                              const MVRECT& picture) const {
    const double dx = point.x - dCenterX, dy = point.y - dCenterY;
    // The added 0.5 makes the later cast round to the nearest entry. With radius 20, a point 10
    // away gives 100 * 250 / 400 + 0.5 = 63.
    const double step = (dx * dx + dy * dy) * kSteps / (dRadius * dRadius) + 0.5;
    // Written as a negation so that NaN, from a zero radius with the point at its centre, also
    // leaves the point where it is.
    if (!(step < kSteps)) return point;
    const double share = FalloffTable()[static_cast<int32_t>(step)] * nAmount / 100 * 0.4;
    return {std::clamp(point.x - dx * share, 0.0, picture.right - 1.0),
            std::clamp(point.y - dy * share, 0.0, picture.bottom - 1.0)};
}

// Tries the places at a half, a quarter, an eighth ... of the way out to the circle, and takes the one that
// is read from nearest to the point. Only the axis along which the point lies further out is looked at.
std::optional<FeaturePoint> BloatInfo::Move(int32_t nAmount, const FeaturePoint& point) const {
    const double dx = point.x - dCenterX, dy = point.y - dCenterY;
    const double distance = std::sqrt(static_cast<float>(dx * dx + dy * dy));
    // The centre itself stays, and leaving here also keeps the divisions by distance below from
    // dividing by zero.
    if (!(distance <= dRadius) || distance < 1e-7) return {};

    const auto axis = std::abs(dx) > std::abs(dy) ? &FeaturePoint::x : &FeaturePoint::y;
    const FeaturePoint centre{dCenterX, dCenterY};
    // How far the circle reaches along the chosen axis in the direction of the point. All
    // candidates lie on this one ray, so offset / reach equals their distance as a share of the
    // radius.
    const double reach = dRadius * std::abs(point.*axis - centre.*axis) / distance;
    FeaturePoint candidate{dCenterX + dx * dRadius / distance, dCenterY + dy * dRadius / distance};
    std::optional<FeaturePoint> best;
    double leastError = 0;
    constexpr int kMostTries = 64;  // far outside any picture, halving may never come within a pixel
    // With the centre at 100, radius 20 and a point at 110 on the axis, the candidates are 115,
    // 112.5, 111.25 and 110.625, and then the gap is below one pixel. A point that starts within a
    // pixel of the circle gets no try and counts as staying.
    for (int i = 0; i < kMostTries && std::abs(candidate.*axis - point.*axis) > 1; ++i) {
        candidate = Middle(candidate, point);
        const double offset = candidate.*axis - centre.*axis;
        const int32_t step = std::clamp(Round(offset * offset * kSteps / (reach * reach)), 0, kSteps - 1);
        const double share = kFullWeight * Strength(nAmount) * FalloffTable()[step];
        // The candidate less its pull is the place it is read from; the error is how far that lies
        // from the point.
        const double error = std::abs(candidate.*axis - offset * share - point.*axis);
        if (!best || error < leastError) {
            best = candidate;
            leastError = error;
        }
        if (error < 0.05) break;
    }
    return best;
}

// Where the circles overlap the right eye wins, as it does in the picture.
FeaturePoint EyeWarp::Move(const FeaturePoint& point) const {
    // Both eyes start from the original point, so their moves never add up.
    return right.Move(nAmount, point).value_or(left.Move(nAmount, point).value_or(point));
}

void EyeWarp::UpdateFeaturePoints(FaceFeaturePoints& face) const {
    // The corners lie on the circle itself, where the pull ends. Each eye's points follow only
    // their own circle.
    for (const EyePoint i : {kLidTop, kPupil, kLidBottom}) {
        face.lEye[i] = left.Move(nAmount, face.lEye[i]).value_or(face.lEye[i]);
        face.rEye[i] = right.Move(nAmount, face.rEye[i]).value_or(face.rEye[i]);
    }
}

MVRECT CEyeEnlarge::GetEyesRect(const FaceFeaturePoints& face, const MVRECT& picture) {
    const BloatInfo l(face.lEye), r(face.rEye);
    // Takes the extremes of all four corners, so it does not matter which corner lies further
    // left. The braced list makes minmax return values, not references to temporaries.
    const auto [left, right] = std::minmax({face.lEye[kLeftCorner].x, face.lEye[kRightCorner].x,
                                            face.rEye[kLeftCorner].x, face.rEye[kRightCorner].x});
    return PixelsWithin(picture, left, std::min(l.dCenterY - l.dRadius, r.dCenterY - r.dRadius), right,
                        std::max(l.dCenterY + l.dRadius, r.dCenterY + r.dRadius));
}

HRESULT CEyeEnlarge::GenerateWarpMask(const BloatInfo& eye, const MVRECT& area, WarpWeights& weights) const {
    const MVRECT rect = weights.rect = eye.WarpArea(area);
    if (rect.IsEmpty()) return S_OK;
    CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 1, weights.plane));
    const auto& falloff = FalloffTable();
    // ApplyBloat passes the same rounded centre to the warp; the two must agree, or the weights
    // would sit off the point that pixels are pulled to.
    const double centreX = Round(eye.dCenterX), centreY = Round(eye.dCenterY);
    const auto stepsPerSquare = static_cast<float>(kSteps / (eye.dRadius * eye.dRadius));
    return ForEachRow(rect, [&](int32_t y) {
        uint16_t* weight = weights.plane.Row(y - rect.top);
        for (int32_t x = rect.left; x < rect.right; ++x) {
            const double dx = x - centreX, dy = y - centreY;
            // With radius 20 there are 0.625 steps for each squared pixel, so a pixel 12 across
            // and 5 down gives 169 * 0.625 + 0.5 = 106.125 and uses entry 106.
            const float step = static_cast<float>(dx * dx + dy * dy) * stepsPerSquare + 0.5f;
            *weight++ = step < kSteps ? Round(kFullWeight * falloff[static_cast<int32_t>(step)]) : 0;
        }
    });
}

HRESULT CEyeEnlarge::ApplyBloat(const PixelBuffer& in, const PixelBuffer& out, const MVRECT& area,
                                const BloatInfo& eye, const WarpWeights& weights, int32_t nAmount) const {
    return WarpRadially(in, out, area, weights, Round(eye.dCenterX), Round(eye.dCenterY), -Strength(nAmount));
}

namespace {

struct CSetEyeEnlarge final : FaceTask<CEyeEnlarge, CEyeEnlargeSetting> {
    HRESULT ProcessFace(const Call& call, const Face& face) const override {
        const MVRECT& area = call.source.rectOutput;
        const std::array eyes{BloatInfo(face.pFaceFPts->lEye), BloatInfo(face.pFaceFPts->rEye)};
        std::shared_ptr<const std::array<WarpWeights, 2>> pWeights;
        // The circles and the area are all that the weights depend on. The amount is left out of
        // the shape, so the same masks serve when only the amount changes.
        CHECK_HR(GetMasks(face, std::pair(eyes, area), pWeights, [&](auto& weights) -> HRESULT {
            for (const int i : {0, 1}) CHECK_HR(engine().GenerateWarpMask(eyes[i], area, weights[i]));
            return S_OK;
        }));
        // Must come before the warps, which write only the rectangles of their weights; the rest
        // of the output is this copy.
        CHECK_HR(CopyPlane<uint16_t>(call.in.View(), call.out.View()));
        // Both eyes read from the input, so the right one never warps what the left one has
        // written.
        for (const int i : {0, 1})
            CHECK_HR(engine().ApplyBloat(call.in, call.out, area, eyes[i], (*pWeights)[i], face.nAmount));
        return S_OK;
    }
};

}  // namespace

TaskRows EyeEnlargeTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetEyeEnlarge>(TASK_EYE_ENLARGE, EFFECT_VERSION_7)};
    return kRows;
}

}  // namespace pixora
