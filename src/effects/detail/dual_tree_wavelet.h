// The dual-tree complex wavelet transform of a plane of 8-bit values.
//
// Four real wavelet transforms, the trees, differ only in the phase of their filters. Their sums and
// differences are the two parts of two complex coefficients, whose size hardly changes when an edge moves by
// a pixel. Level 1 is calculated in 16 bits with four fractional ones, the later levels in single precision.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace pixora {

template <class T>
struct WaveletPlane {
    WaveletPlane() = default;
    WaveletPlane(int32_t width, int32_t height)
        : nWidth(width), nHeight(height), values(static_cast<size_t>(width) * height) {}

    T& At(int32_t x, int32_t y) { return values[static_cast<size_t>(y) * nWidth + x]; }

    int32_t nWidth = 0;
    int32_t nHeight = 0;
    std::vector<T> values;
};

// A level has its details in three quadrants. The top left one holds the next level, or what the last left.
struct CDTCWTPlane {
    WaveletPlane<int16_t> first;  // level 1, times 16; its top left quadrant is not used
    WaveletPlane<float> later;    // in place of that quadrant
};

// Records 0 and 2 are taken as one complex coefficient, 1 and 3 as the other.
using CDTCWTCoef = std::array<CDTCWTPlane, 4>;

// The plane holds values times 16, from 0 to 4080. Its sides are multiples of 2^nLevels.
CDTCWTCoef DTCWTForward(const WaveletPlane<int16_t>& plane, int32_t nLevels);

// Gives the plane back, up to 18 too low: fixed-point products are rounded down.
WaveletPlane<int16_t> DTCWTInverse(CDTCWTCoef coef, int32_t nLevels);

}  // namespace pixora
