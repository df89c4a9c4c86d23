// Lenses for tests and benchmarks.
#pragma once

#include "geometry/lens_correction.h"

namespace pixora::testing {

// The amounts are laid over the lens given last, so a profile set there is kept.
inline CLensCorrectSetting ManualLens(int32_t nDistortion, int32_t nVertical = 0, int32_t nHorizontal = 0,
                                      int32_t nRed = 0, int32_t nBlue = 0, CLensCorrectSetting lens = {}) {
    // Amounts ties the five fields in the order of the parameters, so one assignment fills them
    // all.
    lens.Amounts(lens) = std::tuple(nDistortion, nVertical, nHorizontal, nRed, nBlue);
    return lens;
}

inline CLensCorrectSetting ProfiledLens(double dK1 = -0.08, double dK2 = 0.02) {
    CLensCorrectSetting lens;
    lens.params1.distortion = {dK1, dK2};
    return lens;
}

// All that the profile of a usual lens corrects.
inline CLensCorrectSetting PhotoLens() {
    CLensCorrectSetting lens = ProfiledLens(0.015, 0);
    lens.params1.chromaticRed = {0.0005};
    lens.params1.chromaticBlue = {-0.0005};
    lens.params1.vignetting = {0.4};
    return lens;
}

// Replaces only the vignetting of the given lens, so it can be laid over the others here.
inline CLensCorrectSetting WithDarkCorners(CLensCorrectSetting lens = {}) {
    lens.params1.vignetting = {0.6, 0.2};
    return lens;
}

// Manual amounts on top of a profile, so that a mapping has to combine both.
inline CLensCorrectSetting LensWithAllStages(int32_t nRed = 0, int32_t nBlue = 0) {
    return ManualLens(50, 40, -25, nRed, nBlue, ProfiledLens());
}

}  // namespace pixora::testing
