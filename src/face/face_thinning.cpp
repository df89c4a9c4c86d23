/*
 * Narrows faces by letting pixels in a ring over cheeks and jaw read from farther out.
 * FaceZone::Of turns landmarks into a tilted ellipse, LiquifyFilter turns that into a weight for
 * each point, and the task keeps the weights as a 16 bit mask and warps the picture with them.
 * ThinningWarp asks the same filter when it moves outlines inwards, so that landmarks follow the
 * picture. Only the shift depends on the amount; zone and weights do not.
 */
#include "face/face_thinning.h"

#include "face/face_task.h"
#include "pixel/places.h"
#include "runtime/each_row.h"

namespace pixora {
namespace {

// Distances are squared, so the ring ends at the root of 1.5, about 1.22 radii, inside the box at
// 1.5 radii.
constexpr double kReach = 1.5;  // the distance at which the ring ends, and the box around it in radii

// Of the distance from the centre; at amount 100 the peak of the ring reads from half as far again.
double Shift(int32_t nAmount) {
    return nAmount * 0.005;
}

// What is left of the weight, by the percent of the way from the line through the chin or the mouth.
struct Protection {
    std::array<double, 101> chin, upperFace;
};

const Protection kProtection = [] {
    Protection tables;
    for (int32_t i = 0; i <= 100; ++i) {
        // On the line through the chin about 39% of the weight is left, halfway out over 99%. The
        // upper face keeps all of it at the mouth and 12.5% halfway up.
        tables.chin[i] = 1 - std::exp(-40 * std::pow(i / 100.0, 3) - 0.5);
        tables.upperFace[i] = std::pow((100 - i) / 100.0, 3);
    }
    return tables;
}();

// The table reaches from share 0 to 1. Its steps would tear thin lines apart.
template <size_t kSize>
double Blended(const std::array<double, kSize>& table, double share) {
    // With 101 entries, share 0.255 is place 25.5, the mean of entries 25 and 26. At share 1 the
    // cap holds i at 99, so i + 1 stays in the table and the last entry results. Shares must not
    // be negative.
    const double place = (share < 1 ? share : 1) * (kSize - 1);
    const size_t i = std::min(static_cast<size_t>(place), kSize - 2);
    return table[i] + (table[i + 1] - table[i]) * (place - static_cast<double>(i));
}

// 0 on the first and last pixel of a side.
double BorderFade(double position, int32_t size, double width) {
    double fade = 1;
    if (position < width) fade = position / width;
    // With size 1000 and width 100, position 950 fades to 49 / 100 and 999 to 0. Positions outside
    // would go negative, hence the last line.
    if (size - position < width) fade = std::min(fade, (size - 1 - position) / width);
    return std::max(fade, 0.0);
}

MVRECT GetFaceRect(const FaceZone& zone) {
    const auto edge = [](double centre, double offset) { return std::trunc(centre + 0.5 + kReach * offset); };
    double left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
    // Upright turns towards level eyes, not back to the picture, but the box is symmetric about
    // the centre, so either direction gives the same bounds, apart from rounding.
    for (const double dx : {-zone.dRadiusX, zone.dRadiusX}) {
        for (const double dy : {-zone.dRadiusY, zone.dRadiusY}) {
            const FeaturePoint corner = zone.Upright({edge(zone.dCenterX, dx), edge(zone.dCenterY, dy)});
            left = std::min(left, corner.x);
            top = std::min(top, corner.y);
            right = std::max(right, corner.x);
            bottom = std::max(bottom, corner.y);
        }
    }
    return PixelsWithin(zone.picture, left + 0.5, top + 0.5, right + 0.5, bottom + 0.5);
}

bool IsInside(const MVRECT& rect, double x, double y) {
    return rect.left <= x && x < rect.right && rect.top <= y && y < rect.bottom;
}

}  // namespace

std::optional<FaceZone> FaceZone::Of(const FaceFeaturePoints& face, const MVRECT& picture) {
    const FeaturePoint &left = face.lEye[kLeftCorner], &right = face.rEye[kRightCorner];
    const FeaturePoint &chin = face.faceOutline[0], centre = Middle(left, right);
    // With corners at (0, 30) and (40, 0) the sine is 30 / 50 = 0.6 and the cosine 0.8; Upright
    // then puts both at y 15, 25 to each side of the centre.
    const double angle = std::asin((left.y - right.y) / Distance(left, right));
    FaceZone zone{
        .picture = picture,
        .dCenterX = centre.x,
        .dCenterY = centre.y,
        .dRadiusX = std::max(Distance(face.faceOutline[5], centre), Distance(face.faceOutline[7], centre)),
        .dRadiusY = Distance(chin, centre),
        .dSine = std::sin(angle),
        .dCosine = std::cos(angle)};
    for (const FeaturePoint& point : {left, right, face.mouth[0], face.mouth[1], face.mouth[5]}) {
        const double distance = zone.DistanceOf(zone.Upright(point));
        // Coinciding eye corners make the angle 0 / 0. NaN fails this test, while it would slip
        // through a test for distance > 1.
        if (!(distance <= 1)) return {};  // also without an angle or a radius
        zone.dInnerRadius = std::max(zone.dInnerRadius, distance);
    }
    zone.dChinX = zone.Upright(chin).x;
    zone.dMouthY = zone.Upright(face.mouth[2]).y;
    zone.rcWarp = GetFaceRect(zone);
    return zone;
}

FeaturePoint FaceZone::Upright(const FeaturePoint& point) const {
    const double dx = point.x - dCenterX, dy = point.y - dCenterY;
    return {dx * dCosine - dy * dSine + dCenterX, dx * dSine + dy * dCosine + dCenterY};
}

double FaceZone::DistanceOf(const FeaturePoint& upright) const {
    const double x = (upright.x - dCenterX) / dRadiusX, y = (upright.y - dCenterY) / dRadiusY;
    return x * x + y * y;
}

// The inner slope of the ring is the outer one, mirrored and steeper.
LiquifyFilter::LiquifyFilter(const FaceZone& zone) : m_zone(zone) {
    constexpr double kRising = 0.4;
    // With an inner radius of 0.44, inner is 0.3, first is 75 and peak is 145. Entry 75 then reads
    // Falloff at 145 + 70 * 1.5 = 250, the far end. The extra 0.01 is more than one step, so both
    // entries blended for the farthest eye or mouth point are 0.
    const double inner = (0.01 + zone.dInnerRadius) / kReach;
    const double first = kSteps * inner, peak = kSteps * (inner + (1 - inner) * kRising);
    for (int32_t i = 0; i <= kSteps; ++i) {
        const double step = i < peak ? (peak - i) * ((1 - kRising) / kRising) + peak : i;
        m_ring[i] = i < first ? 0 : Falloff(step / kSteps);
    }
}

double LiquifyFilter::Weight(const FeaturePoint& point) const {
    const FaceZone& z = m_zone;
    if (!IsInside(z.rcWarp, point.x, point.y)) return 0;
    const FeaturePoint upright = z.Upright(point);
    const double distance = z.DistanceOf(upright);
    if (!(distance < kReach)) return 0;
    double weight = Blended(m_ring, distance / kReach);
    if (weight == 0) return 0;

    // Inside the ring a point is less than 1.5 radii from the centre, so with the offset of chin
    // or mouth added, the shares below stay under 1.
    const double width = std::abs(z.dChinX - z.dCenterX) + kReach * z.dRadiusX;
    const double height = std::abs(z.dMouthY - z.dCenterY) + kReach * z.dRadiusY;
    weight *= Blended(kProtection.chin, std::abs(upright.x - z.dChinX) / width);
    if (upright.y < z.dMouthY) weight *= Blended(kProtection.upperFace, (z.dMouthY - upright.y) / height);
    // The fade takes the point as it is, not upright, because the picture's border does not tilt
    // with the face. A radius of 100 gives 30 pixels.
    const double border = 0.2 * kReach * z.dRadiusX;
    return weight * std::min(BorderFade(point.x, z.picture.right, border),
                             BorderFade(point.y, z.picture.bottom, border));
}

uint16_t LiquifyFilter::MaskValue(int32_t x, int32_t y) const {
    return SaturatingCast<uint16_t>(Weight({static_cast<double>(x), static_cast<double>(y)}) * 65535);
}

FeaturePoint LiquifyFilter::Query_FaceThinningPoint(int32_t nAmount, const FeaturePoint& point) const {
    const double share = Weight(point) * Shift(nAmount);
    if (share == 0) return point;
    return {point.x + (point.x - m_zone.dCenterX) * share, point.y + (point.y - m_zone.dCenterY) * share};
}

FeaturePoint ThinningWarp::Move(const FeaturePoint& point) const {
    const uint16_t weight =
        filter.MaskValue(SaturatingCast<int32_t>(point.x), SaturatingCast<int32_t>(point.y));
    if (weight == 0) return point;
    // The sign is opposite to that of reading: at full weight and amount 50, a point 100 to the
    // right of the centre moves to 75.
    const double share = weight * Shift(nAmount) / 65535;
    return {point.x - share * (point.x - std::trunc(filter.Zone().dCenterX)),
            point.y - share * (point.y - std::trunc(filter.Zone().dCenterY))};
}

void ThinningWarp::UpdateFeaturePoints(FaceFeaturePoints& face) const {
    for (FeaturePoint& point : face.faceOutline) point = Move(point);
}

HRESULT CFaceThinning::GenerateFaceMask(const FaceZone& zone, const MVRECT& area,
                                        WarpWeights& weights) const {
    weights.rect = area;
    CHECK_HR(CreateScratchBuffer(area.Width(), area.Height(), 1, weights.plane));
    const LiquifyFilter filter(zone);
    return ForEachRow(area, [&](int32_t y) {
        uint16_t* weight = weights.plane.Row(y - area.top);
        for (int32_t x = area.left; x < area.right; ++x) *weight++ = filter.MaskValue(x, y);
    });
}

HRESULT CFaceThinning::ApplyWarp(const PixelBuffer& in, const PixelBuffer& out, const FaceZone& zone,
                                 const WarpWeights& weights, int32_t nAmount) const {
    // The division takes the scale of the 16 bit weights out again.
    return WarpRadially(in, out, weights.rect, weights, SaturatingCast<int32_t>(zone.dCenterX),
                        SaturatingCast<int32_t>(zone.dCenterY), Shift(nAmount) / 65535);
}

namespace {

struct CSetFaceThinning final : FaceTask<CFaceThinning, CFaceThinningSetting> {
    HRESULT ProcessFace(const Call& call, const Face& face) const override {
        const MVRECT& area = call.source.rectOutput;
        const std::optional<FaceZone> zone = FaceZone::Of(*face.pFaceFPts, call.source.picture.Rect());
        if (!zone) return PIXORA_E_FACE_GEOMETRY;
        std::shared_ptr<const WarpWeights> pWeights;
        // The amount is not part of the shape, as the weights do not depend on it; ApplyWarp
        // brings it in.
        CHECK_HR(GetMasks(face, std::pair(*zone, area), pWeights,
                          [&](auto& weights) { return engine().GenerateFaceMask(*zone, area, weights); }));
        return engine().ApplyWarp(call.in, call.out, *zone, *pWeights, face.nAmount);
    }
};

}  // namespace

TaskRows FaceThinningTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetFaceThinning>(TASK_FACE_THINNING, EFFECT_VERSION_7)};
    return kRows;
}

}  // namespace pixora
