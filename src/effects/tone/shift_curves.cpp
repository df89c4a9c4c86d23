/*
 * Draws a slider at four amounts and packs neighbouring curves into pairs, so that a kernel can
 * blend between them. Each of the four functions holds one instance in a local static, which is
 * built once even if several threads ask at the same time; if building throws, the next call tries
 * again.
 */
#include "effects/tone/shift_curves.h"

#include <new>

#include "effects/tone/tone_adjusters.h"
#include "pixel/hsv.h"

namespace pixora {

// nLevels has to be declared before pairs, which takes its size from it; the boundary itself is a
// level, hence the 1 on top.
template <class Adjuster>
ShiftCurves::ShiftCurves(HRESULT (Adjuster::*set)(double), int32_t nNear, int32_t nFar, int32_t nBoundary)
    : nNear(nNear), nFar(nFar), nLevels(nBoundary + 1), pairs(size_t{4} * nLevels) {
    const auto draw = [&](Adjuster& curve, int32_t nAmount) {
        // With these amounts only memory can be missing.
        if (FAILED(curve.SetBoundary(nBoundary)) || FAILED(curve.SetCurveStrategy(C1SPLINE_STRATEGY)) ||
            FAILED((curve.*set)(nAmount)))
            throw std::bad_alloc();
        return curve.Table();
    };
    for (const int32_t sign : {1, -1}) {
        Adjuster nearCurve, farCurve;
        const auto near = draw(nearCurve, sign * nNear), far = draw(farCurve, sign * nFar);
        // The stretches lie one after the other, so with 65536 levels kDownToFar begins at 196608.
        uint32_t* const toNear = &pairs[(sign > 0 ? kUpToNear : kDownToNear) * nLevels];
        uint32_t* const toFar = &pairs[(sign > 0 ? kUpToFar : kDownToFar) * nLevels];
        for (int32_t level = 0; level < nLevels; ++level) {
            toNear[level] = level | near[level] << 16;
            toFar[level] = near[level] | far[level] << 16;
        }
    }
}

// Never destroyed: a render may still run while the process ends.

const ShiftCurves& ShiftCurves::Brightness() {
    static const auto& curves = *new ShiftCurves(&CBrightnessAdjuster::SetBrightnessMask, 100, 300, 65535);
    return curves;
}

const ShiftCurves& ShiftCurves::Contrast() {
    static const auto& curves = *new ShiftCurves(&CContrastAdjuster::SetContrastMask, 100, 300, 65535);
    return curves;
}

const ShiftCurves& ShiftCurves::DodgeBurnExposure() {
    // SplineDodgeBurn changes its pivots beyond 4 and ends at 12, the two amounts drawn here.
    static const auto& curves = *new ShiftCurves(&CDodgeBurnExposureAdjuster::SetExposure, 4, 12, 65535);
    return curves;
}

const ShiftCurves& ShiftCurves::DodgeBurnSaturation() {
    static const auto& curves =
        *new ShiftCurves(&CDodgeBurnSaturationAdjuster::SetSaturation, 4, 12, kHsvFull);
    return curves;
}

}  // namespace pixora
