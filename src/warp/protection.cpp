/*
 * Paints a protect point as a disc into a mask, then fills the way back to the previous point of
 * the same stroke with further discs. Positions and radii are divided by the mask's scale and
 * rounded to whole samples. Each disc widens the changed rectangle before its kernel runs, so that
 * rectangle also covers a disc whose kernel fails.
 */
#include "warp/protection.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "runtime/check.h"
#include "runtime/rect.h"
#include "runtime/saturate.h"
#include "strategies/curve_math.h"

namespace pixora {
namespace {

struct Disc {
    double x, y;  // from the mask's first sample
    double radius;
    bool bErase;
    const int32_t* ramp;
};

// From the rim to the core.
const int32_t* GaussianRamp() {
    static const auto ramp = [] {
        constexpr int32_t kFull = kFullProtection;
        // Taking the foot off and dividing by the height left makes the ramp run from exactly 0 to
        // kFullProtection.
        const double foot = GaussianWeight(-kFull, kFull), height = GaussianWeight(0, kFull) - foot;
        std::array<int32_t, kFull + 1> values;
        for (int32_t j = 0; j <= kFull; ++j) {
            values[j] =
                static_cast<int32_t>((GaussianWeight(j - kFull, kFull) - foot) / height * kFull + 0.5);
        }
        return values;
    }();
    return ramp.data();
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "warp/protection.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT PaintProtectPoint(const std::optional<LiquifyPoint>& before, const LiquifyPoint& point,
                          const ProtectionMask& mask, MVRECT& rectChanged) {
    // The radius in whole samples, at least 1: a radius of 5 at a scale of 2 gives 3.
    const double scale = mask.fScale, radius = std::max(std::trunc(point.fRadius / scale + 0.5), 1.0);
    const auto paint = [&](double x, double y) {
        const Disc disc{std::trunc(x + 0.5) - mask.rect.left, std::trunc(y + 0.5) - mask.rect.top, radius,
                        point.bErase, GaussianRamp()};
        const MVRECT square = StampSquare(mask.samples.Rect(), disc.x, disc.y, radius);
        rectChanged = Union(rectChanged, square);
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(PaintDisc)>::Run(
            mask.samples, mask.samples, disc, {square, square, StampPartCount(square)});
    };
    CHECK_HR(paint(point.fX / scale, point.fY / scale));

    const bool bSameStroke = before && before->nMode == LIQUIFY_PROTECT && before->bErase == point.bErase;
    if (!bSameStroke || point.bStrokeStart || point.fRadius < 1) return S_OK;
    const double dx = double{before->fX} - point.fX, dy = double{before->fY} - point.fY;
    const double distance = std::sqrt(dx * dx + dy * dy);
    // Half a radius, in the host's coordinates like dx and dy. With a radius of 20 and a distance
    // of 100 that is 10 steps, unless the least spacing is larger.
    const double spacing = std::max(point.fRadius / 2.0, kLeastStampSpacing * scale);
    if (distance < spacing) return S_OK;

    StampLine gap{point.fX / scale,
                  point.fY / scale,
                  spacing * dx / distance / scale,
                  spacing * dy / distance / scale,
                  1,
                  SaturatingCast<int64_t>(distance / spacing)};
    gap.KeepNear(mask.rect, radius);
    // The steps lead from the point back to the earlier one, so counting down paints the gap from
    // its older end.
    for (int64_t j = gap.nLast; j >= gap.nFirst; --j) {
        const auto steps = static_cast<double>(j);
        CHECK_HR(paint(gap.x + steps * gap.stepX, gap.y + steps * gap.stepY));
    }
    return S_OK;
}

}  // namespace pixora
