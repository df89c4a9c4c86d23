#pragma once

#include <cstdint>
#include <vector>

#include "strategies/adjuster.h"

namespace pixora {

// A slider that stands elsewhere at every pixel. Its curve is drawn for four amounts, -far, -near, near and
// far; a shift between them blends the two curves around it, of which the middle one is the identity. Kernels
// use it through shift_curves.inl. Each is built when it is first asked for, which may throw std::bad_alloc.
class ShiftCurves {
public:
    static constexpr int32_t kUnit = 2048;  // the shift of an amount of 1, and the whole weight of a blend

    // The ways from one curve to the next.
    enum Stretch { kUpToNear, kUpToFar, kDownToNear, kDownToFar };

    static const ShiftCurves& Brightness();           // -300..300
    static const ShiftCurves& Contrast();             // -300..300
    static const ShiftCurves& DodgeBurnExposure();    // -12..12
    static const ShiftCurves& DodgeBurnSaturation();  // -12..12, for the saturation of HSV

    const int32_t nNear, nFar;
    const int32_t nLevels;

    // For each stretch and level: the curve where it begins in the low half, where it ends in the high one.
    // So a blend takes one look-up.
    std::vector<uint32_t> pairs;

private:
    template <class Adjuster>
    ShiftCurves(HRESULT (Adjuster::*set)(double), int32_t nNear, int32_t nFar, int32_t nBoundary);
};

}  // namespace pixora
