/*
 * Bends a field of warp vectors along brush strokes. AddPoint sends protect points to the mask and
 * other points to WarpSegment, which sets stamps along the way from the last point. ApplyStamp
 * works out each stamp in a scratch square and then copies it into the field. The order of points
 * matters: a stamp builds on the ones before it, and protection holds only for stamps that come
 * later.
 */
#include "warp/liquify.h"

#include <array>
#include <cmath>
#include <cstring>
#include <utility>

#include "runtime/check.h"
#include "runtime/rect.h"
#include "runtime/saturate.h"
#include "warp/falloff.h"
#include "warp/protection.h"

namespace pixora {
namespace {

constexpr int32_t kFalloffSteps = 250;
constexpr int32_t kStrip = 128;

// By the square of the distance, from the centre to the rim and beyond.
const float* Falloff() {
    // Entry i stands for a squared distance of i / 250, so a lookup needs no square root: entry
    // 125 is the weight at a distance of about 0.71, roughly 0.32. The loop stops before the last
    // entry, which stays 0 for the rim.
    static const auto falloff = [] {
        std::array<float, kFalloffSteps + 1> weights{};
        for (int32_t i = 0; i < kFalloffSteps; ++i) {
            const float distance = std::sqrt(static_cast<float>(i) / kFalloffSteps);
            weights[i] = static_cast<float>(FalloffAt(distance));
        }
        return weights;
    }();
    return falloff.data();
}

// One touch of the brush, in cells. At full weight a cell at d from the centre reads from push + spread * d.
struct Stamp {
    float radius;
    // 1 stands for a host strength of 100; larger values are not cut off.
    float strength;
    Plane<const uint16_t> protection;
    const float* falloff = Falloff();
    bool bRestores = false;
    WarpVector push = {};
    WarpVector spread = {};
    MVRECT guarded = {};  // the cells that are protected, or may read from one that is

    double x = 0, y = 0;
    MVRECT square = {};

    // The columns of a row outside which the stamp changes nothing.
    std::pair<int32_t, int32_t> Chord(int32_t row) const {
        // With a radius of 5, a row 3 away from a centre at column 30 has half = 4 and the chord
        // 26 to 35, its end exclusive. For a row beyond the radius the max avoids the root of a
        // negative number.
        const double dy = row - y, half = std::sqrt(std::max(double{radius} * radius - dy * dy, 0.0));
        const auto column = [&](double at) {
            return std::clamp(SaturatingCast<int32_t>(at), square.left, square.right);
        };
        return {column(x - half), column(x + half + 1)};
    }
};

// The signs say where a cell reads from. With a spread of -0.1 and positive strength, a cell 10 to
// the right of the centre reads 1 cell closer to it, so the picture grows there; 0.1 shrinks it.
// The mirrored modes do one on the x axis and the other on the y axis.
void SetMode(Stamp& stamp, int32_t nMode, WarpVector step) {
    switch (nMode) {
        case LIQUIFY_RADIAL_1:
            stamp.spread = WarpVector{-0.1f, -0.1f};
            break;
        case LIQUIFY_RADIAL_2:
            stamp.spread = WarpVector{0.1f, 0.1f};
            break;
        case LIQUIFY_MIRRORED_1:
            stamp.spread = WarpVector{0.5f, -0.5f};
            break;
        case LIQUIFY_MIRRORED_2:
            stamp.spread = WarpVector{-0.5f, 0.5f};
            break;
        case LIQUIFY_RESTORE:
            stamp.bRestores = true;
            break;
        default:
            // Negated, because a cell must read from where the brush came for the picture to
            // follow the brush. Modes not listed above push too.
            stamp.push = -step;
    }
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "warp/liquify.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Widens the protected rectangle by the furthest that a cell may read, plus 3 cells to spare. A
// radius of 50, a spread of 0.1 and a strength of 0.6 give 0.1 * 51 * 0.6 = 3.06, cut to 3, and so
// a reach of 6.
MVRECT GuardedCells(const Stamp& stamp, const MVRECT& protectedCells, const MVRECT& field) {
    if (protectedCells.IsEmpty()) return {};
    const auto reach = [&](int side) {
        const double way = std::abs(stamp.push[side]) + std::abs(stamp.spread[side]) * (stamp.radius + 1.0);
        // Added in 64 bits, since the cast may already have given INT32_MAX.
        return int64_t{SaturatingCast<int32_t>(way * std::abs(stamp.strength))} + 3;
    };
    return PartWithin(field, protectedCells.left - reach(0), protectedCells.top - reach(1),
                      protectedCells.right + reach(0), protectedCells.bottom + reach(1));
}

HRESULT ApplyStamp(const Stamp& stamp, const WarpVectorData& field, platform::Pages& pWarpAreaVector) {
    const MVRECT& rect = stamp.square;
    if (rect.IsEmpty()) return S_OK;
    const size_t bytes = sizeof(WarpCell) * rect.Width() * rect.Height();
    if (pWarpAreaVector.Size() < bytes) {
        // The old pages go before the new ones are asked for, so that both are not held at once.
        // The scratch only ever grows.
        pWarpAreaVector = {};
        pWarpAreaVector = platform::Pages::Scratch(bytes);
    }
    CHECK_ALLOC(pWarpAreaVector);
    const WarpVectorData square{pWarpAreaVector.Data<WarpCell>(), rect.Width(), rect.Height(),
                                static_cast<size_t>(rect.Width())};
    const Region region{.source = rect, .parts = StampPartCount(rect)};
    // This pass has to finish before the copy below starts: a cell may read from others in the
    // square, and must find them as they were before the stamp.
    CHECK_HR(
        RegionKernel<Split::Rows, INSTRUCTION_SETS(CalLiquifyAreaWarp)>::Run(field, square, stamp, region));
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(CopyChords)>::Run(square, field, stamp, region);
}

}  // namespace

HRESULT CLiquify::AddPoint(const LiquifyPoint& point, const WarpVectorData& field, float fScale) {
    if (point.nMode == LIQUIFY_PROTECT) {
        CHECK_HR(Protect(point, field, fScale));
    } else if (!point.bStrokeStart && point.fRadius >= 1) {
        // A first point that starts no stroke is its own predecessor, which makes a segment of no
        // length with one stamp in place.
        CHECK_HR(WarpSegment(m_lastPoint.value_or(point), point, field, fScale));
    }
    // Also kept for stroke starts and for points with too small a radius, so the next segment
    // begins here.
    m_lastPoint = point;
    return S_OK;
}

HRESULT CLiquify::Protect(const LiquifyPoint& point, const WarpVectorData& field, float fScale) {
    // Made once, in the size of the field at hand, so later calls must bring a field of the same
    // size.
    if (!m_protectedMask.pBuffer) {
        DbgLog("[m_fnInitProtectedMask] Reset Mask");
        CHECK_HR(CreatePixelBuffer(field.width, field.height, field.width, 16, kFullProtection,
                                   m_protectedMask, 1));
    }
    return PaintProtectPoint(m_lastPoint, point, {m_protectedMask.View(), field.Rect(), fScale},
                             m_rectProtected);
}

// Stamps lie less than half a radius apart; the last one is at the new point.
HRESULT CLiquify::WarpSegment(const LiquifyPoint& from, const LiquifyPoint& to, const WarpVectorData& field,
                              float fScale) {
    const WarpVector start = WarpVector{from.fX, from.fY} / fScale;
    const WarpVector way = WarpVector{to.fX, to.fY} / fScale - start;
    const float radius = to.fRadius / fScale, spacing = std::max(radius / 2, kLeastStampSpacing);
    // A way of 50 cells with a radius of 20 gives a spacing of 10 and a count of 6, so steps of
    // 8.3 cells. The count is at least 1, which keeps the division below valid.
    const float count = std::trunc(std::sqrt(way[0] * way[0] + way[1] * way[1]) / spacing) + 1;
    // Coordinates that overflow to infinity or NaN skip the segment without an error.
    if (!std::isfinite(count)) return S_OK;
    const WarpVector step = way / count;

    // Only the push brush has its full strength on the move.
    Stamp stamp{radius, static_cast<float>(to.nStrength) / 100, m_protectedMask.View()};
    if ((way[0] != 0 || way[1] != 0) && to.nMode != LIQUIFY_PUSH) stamp.strength *= 0.2f;
    SetMode(stamp, to.nMode, step);
    // Needs the final push, spread and strength, so it must follow SetMode and the reduction
    // above.
    stamp.guarded = GuardedCells(stamp, m_rectProtected, field.Rect());

    // Starts at 1, since the point at 0 belongs to the segment before or only marks the start of a
    // stroke.
    StampLine line{start[0], start[1], step[0], step[1], 1, SaturatingCast<int64_t>(count)};
    line.KeepNear(field.Rect(), radius);
    for (int64_t k = line.nFirst; k <= line.nLast; ++k) {
        // Worked out from the start each time, so that rounding errors do not add up along the
        // line.
        const WarpVector centre = start + static_cast<float>(k) * step;
        stamp.x = std::trunc(centre[0] + 0.5);
        stamp.y = std::trunc(centre[1] + 0.5);
        stamp.square = StampSquare(field.Rect(), stamp.x, stamp.y, std::trunc(radius));
        CHECK_HR(ApplyStamp(stamp, field, m_square));
    }
    return S_OK;
}

}  // namespace pixora
