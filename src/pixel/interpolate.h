// Samples of a 16-bit picture at positions between its pixels. Everything is inline, so that a kernel gets it
// in its own instruction set; the bytes are the same in all of them.
//
// Pixel (ix, iy) lies at the position (ix, iy). A pixel has four samples, and all strides count samples.
// Cubic forms need one pixel more around the position on the left and top and two on the right and bottom,
// and are bilinear elsewhere. One pixel or more outside the picture, and for not-a-number, colours become
// mid-grey.
//
// Of these functions, effects use only InterpolateBilinearPixel_SSE41. Their cubic samples come from
// cubic_row.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "pixora/result.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/saturate.h"

#define PIXORA_INLINE [[gnu::always_inline]] inline

namespace pixora {

constexpr uint16_t kOutsideSample = 32768;

// The cubic curve from (x0, y0) to (x1, y1) with the slopes m0 and m1. Value is a float or Float4: four lanes
// at one position.
template <class Value>
PIXORA_INLINE Value HermiteInterpolate(float x0, Value y0, float x1, Value y1, Value m0, Value m1, float x) {
    const float length = x1 - x0;
    const float s = (x - x0) / length;
    const float s2 = s * s;
    const float s3 = s2 * s;
    const float h01 = 3.0f * s2 - 2.0f * s3;
    const float h10 = s3 - 2.0f * s2 + s;
    const float h11 = s3 - s2;
    return (1.0f - h01) * y0 + h01 * y1 + h10 * length * m0 + h11 * length * m1;
}

// Between p1 (t = 0) and p2 (t = 1) of four equally spaced values, with tension a.
template <class Value>
PIXORA_INLINE Value CubicInterpolate(Value p0, Value p1, Value p2, Value p3, float t, float a) {
    const float k = a / 2.0f;
    return HermiteInterpolate<Value>(0.0f, p1, 1.0f, p2, k * (p2 - p0), k * (p3 - p1), t);
}

namespace detail {

// One sample, or the four of a pixel.
template <class Value, class Sample>
PIXORA_INLINE Value LoadAs(const Sample* p) {
    if constexpr (std::is_arithmetic_v<Value>) {
        return static_cast<Value>(*p);
    } else {
        using Bits [[gnu::vector_size(16)]] = uint64_t;
        using Samples [[gnu::vector_size(16)]] = uint16_t;
        uint64_t pixel;
        std::memcpy(&pixel, p, sizeof(pixel));
        const auto samples = reinterpret_cast<Samples>(Bits{pixel, 0});
        const auto wide = __builtin_shufflevector(samples, Samples{}, 0, 8, 1, 9, 2, 10, 3, 11);
        return __builtin_convertvector(reinterpret_cast<Int4>(wide), Value);
    }
}

PIXORA_INLINE bool IsInside(int32_t width, int32_t height, double x, double y) {
    return x > -1 && y > -1 && x < width && y < height;
}

// Whether all 4 x 4 pixels of the cubic kernel lie in the picture.
PIXORA_INLINE bool HasCubicNeighbours(int32_t width, int32_t height, double x, double y) {
    return x >= 1 && y >= 1 && x < width - 2 && y < height - 2;
}

// 65536 times the bilinear sample of a position inside. Up to a pixel outside the edge repeats.
template <class Value, class Sample>
PIXORA_INLINE Value Bilinear(const Sample* pSrc, int32_t width, int32_t height, int32_t step, int32_t stride,
                             double x, double y) {
    x = x > 0 ? x : 0;
    y = y > 0 ? y : 0;
    const int32_t ix = static_cast<int32_t>(x);
    const int32_t iy = static_cast<int32_t>(y);
    const uint32_t fx = static_cast<uint32_t>(256 * (x - ix));
    const uint32_t fy = static_cast<uint32_t>(256 * (y - iy));
    const ptrdiff_t right = ix + 1 < width ? step : 0;
    const ptrdiff_t below = iy + 1 < height ? stride : 0;
    const Sample* p = pSrc + static_cast<ptrdiff_t>(stride) * iy + static_cast<ptrdiff_t>(step) * ix;
    const Value upper = LoadAs<Value>(p) * (256 - fx) + LoadAs<Value>(p + right) * fx;
    const Value lower = LoadAs<Value>(p + below) * (256 - fx) + LoadAs<Value>(p + below + right) * fx;
    return upper * (256 - fy) + lower * fy;
}

PIXORA_INLINE uint16_t BilinearSample(const uint16_t* pSrc, int32_t width, int32_t height, int32_t step,
                                      int32_t stride, double x, double y) {
    if (!IsInside(width, height, x, y)) return kOutsideSample;
    return static_cast<uint16_t>(Bilinear<uint32_t>(pSrc, width, height, step, stride, x, y) >> 16);
}

// The cubic sample of one channel, whose four rows are the lanes.
PIXORA_INLINE uint16_t CubicSample(const uint16_t* pSrc, int32_t step, int32_t stride, double x, double y,
                                   float a) {
    const int32_t ix = static_cast<int32_t>(x);
    const int32_t iy = static_cast<int32_t>(y);
    const uint16_t* p =
        pSrc + static_cast<ptrdiff_t>(stride) * (iy - 1) + static_cast<ptrdiff_t>(step) * (ix - 1);
    const ptrdiff_t next = stride;
    Float4 columns[4];
    for (int i = 0; i < 4; ++i, p += step) {
        const Uint4 column{p[0], p[next], p[2 * next], p[3 * next]};
        columns[i] = __builtin_convertvector(reinterpret_cast<Int4>(column), Float4);
    }
    const Float4 rows =
        CubicInterpolate(columns[0], columns[1], columns[2], columns[3], static_cast<float>(x - ix), a);
    const float value = CubicInterpolate(rows[0], rows[1], rows[2], rows[3], static_cast<float>(y - iy), a);
    return SaturatingCast<uint16_t>(value + 0.5f);
}

// The cubic sample of blue, green and red.
PIXORA_INLINE void CubicPixel(const uint16_t* pSrc, int32_t stride, double x, double y, uint16_t* pDst,
                              float a, float rounding) {
    const int32_t ix = static_cast<int32_t>(x);
    const int32_t iy = static_cast<int32_t>(y);
    const uint16_t* p = pSrc + static_cast<ptrdiff_t>(stride) * (iy - 1) + ptrdiff_t{4} * (ix - 1);
    Float4 rows[4];
    for (int i = 0; i < 4; ++i, p += stride) {
        rows[i] = CubicInterpolate(LoadAs<Float4>(p), LoadAs<Float4>(p + 4), LoadAs<Float4>(p + 8),
                                   LoadAs<Float4>(p + 12), static_cast<float>(x - ix), a);
    }
    Float4 value =
        CubicInterpolate(rows[0], rows[1], rows[2], rows[3], static_cast<float>(y - iy), a) + rounding;
    value = value > 0.0f ? value : Float4{};
    value = value < 65535.0f ? value : Float4{} + 65535.0f;
    const auto samples = __builtin_convertvector(value, Int4);
    for (int c = 0; c < 3; ++c) pDst[c] = static_cast<uint16_t>(samples[c]);
}

}  // namespace detail

// Bilinear, one sample: the one of its pixel that pSrc points at.
PIXORA_INLINE HRESULT InterpolateBilinearChannel(const uint16_t* pSrc, int32_t nWidth, int32_t nHeight,
                                                 int32_t nPixelStep, int32_t nStride, double x, double y,
                                                 uint16_t* pDst) {
    CHECK_PTR(pSrc);
    CHECK_PTR(pDst);
    *pDst = detail::BilinearSample(pSrc, nWidth, nHeight, nPixelStep, nStride, x, y);
    return S_OK;
}

PIXORA_INLINE HRESULT InterpolateBilinearChannelF(const uint16_t* pSrc, int32_t nWidth, int32_t nHeight,
                                                  int32_t nPixelStep, int32_t nStride, float x, float y,
                                                  uint16_t* pDst) {
    return InterpolateBilinearChannel(pSrc, nWidth, nHeight, nPixelStep, nStride, x, y, pDst);
}

// Bilinear, the same sample of two neighbouring pixels of the destination; dxy holds x1, y1, x2, y2.
PIXORA_INLINE HRESULT InterpolateBilinearChannelPair(const uint16_t* pixelSrc, int32_t nWidth,
                                                     int32_t nHeight, int32_t nStep, int32_t nStride,
                                                     const float* dxy, uint16_t* pixelDst) {
    CHECK_PTR(pixelSrc);
    CHECK_PTR(pixelDst);
    CHECK_PTR(dxy);
    pixelDst[0] = detail::BilinearSample(pixelSrc, nWidth, nHeight, nStep, nStride, dxy[0], dxy[1]);
    pixelDst[nStep] = detail::BilinearSample(pixelSrc, nWidth, nHeight, nStep, nStride, dxy[2], dxy[3]);
    return S_OK;
}

// Bilinear, blue, green and red.
PIXORA_INLINE HRESULT InterpolateBilinearPixel(const uint16_t* pSrc, int32_t nWidth, int32_t nHeight,
                                               int32_t nStride, double x, double y, uint16_t* pDst) {
    CHECK_PTR(pSrc);
    CHECK_PTR(pDst);
    if (!detail::IsInside(nWidth, nHeight, x, y)) {
        pDst[0] = pDst[1] = pDst[2] = kOutsideSample;
        return S_OK;
    }
    const Uint4 value = detail::Bilinear<Uint4>(pSrc, nWidth, nHeight, 4, nStride, x, y) >> 16;
    for (int c = 0; c < 3; ++c) pDst[c] = static_cast<uint16_t>(value[c]);
    return S_OK;
}

// Bilinear, two whole pixels with their alpha, which becomes 65535 outside.
PIXORA_INLINE HRESULT InterpolateBilinearPixel_SSE41(const uint16_t* pSrc, int32_t nWidth, int32_t nHeight,
                                                     int32_t nStride, const float* fxy, uint16_t* pDst) {
    CHECK_PTR(pSrc);
    CHECK_PTR(pDst);
    for (int i = 0; i < 2; ++i) {
        const float x = fxy[2 * i], y = fxy[2 * i + 1];
        Uint4 value{kOutsideSample, kOutsideSample, kOutsideSample, 65535};
        if (detail::IsInside(nWidth, nHeight, x, y)) {
            value = detail::Bilinear<Uint4>(pSrc, nWidth, nHeight, 4, nStride, x, y) >> 16;
        }
        for (int c = 0; c < 4; ++c) pDst[4 * i + c] = static_cast<uint16_t>(value[c]);
    }
    return S_OK;
}

// Bilinear, a plane of signed 32-bit values. Outside nothing is written.
PIXORA_INLINE HRESULT InterpolateBilinearPixelBGRA8(const int32_t* pSrc, int32_t nWidth, int32_t nHeight,
                                                    int32_t nPixelStep, int32_t nStride, double x, double y,
                                                    int32_t* pDst) {
    CHECK_PTR(pSrc);
    CHECK_PTR(pDst);
    if (!detail::IsInside(nWidth, nHeight, x, y)) return S_OK;
    const int64_t sum = detail::Bilinear<int64_t>(pSrc, nWidth, nHeight, nPixelStep, nStride, x, y);
    *pDst = static_cast<int32_t>(sum / 65536);
    return S_OK;
}

// Cubic, one sample: the one of its pixel that pSrc points at.
PIXORA_INLINE HRESULT InterpolateBicubicPixel(const uint16_t* pSrc, int32_t nWidth, int32_t nHeight,
                                              int32_t nPixelStep, int32_t nStride, double x, double y,
                                              uint16_t* pDst, float a) {
    if (!detail::HasCubicNeighbours(nWidth, nHeight, x, y)) {
        return InterpolateBilinearChannel(pSrc, nWidth, nHeight, nPixelStep, nStride, x, y, pDst);
    }
    CHECK_PTR(pSrc);
    CHECK_PTR(pDst);
    *pDst = detail::CubicSample(pSrc, nPixelStep, nStride, x, y, a);
    return S_OK;
}

// Cubic, blue, green and red.
PIXORA_INLINE HRESULT InterpolatePixel(const uint16_t* pSrc, int32_t nWidth, int32_t nHeight, int32_t nStride,
                                       double x, double y, uint16_t* pDst, float a) {
    if (!detail::HasCubicNeighbours(nWidth, nHeight, x, y)) {
        return InterpolateBilinearPixel(pSrc, nWidth, nHeight, nStride, x, y, pDst);
    }
    CHECK_PTR(pSrc);
    CHECK_PTR(pDst);
    detail::CubicPixel(pSrc, nStride, x, y, pDst, a, 0.5f);
    return S_OK;
}

// The cubic pair forms are bilinear for both positions as soon as one is too close to the border. A picture
// that must not depend on how it was cut therefore pairs its columns the same way in every region.

// Cubic, the same sample of two neighbouring pixels of the destination; fxy holds x1, y1, x2, y2.
PIXORA_INLINE HRESULT InterpolateSpline(const uint16_t* pixelSrc, int32_t nWidth, int32_t nHeight,
                                        int32_t nStep, int32_t nStride, const float* fxy, uint16_t* pixelDst,
                                        float a) {
    CHECK_PTR(pixelSrc);
    CHECK_PTR(pixelDst);
    CHECK_PTR(fxy);
    if (!detail::HasCubicNeighbours(nWidth, nHeight, fxy[0], fxy[1]) ||
        !detail::HasCubicNeighbours(nWidth, nHeight, fxy[2], fxy[3])) {
        return InterpolateBilinearChannelPair(pixelSrc, nWidth, nHeight, nStep, nStride, fxy, pixelDst);
    }
    pixelDst[0] = detail::CubicSample(pixelSrc, nStep, nStride, fxy[0], fxy[1], a);
    pixelDst[nStep] = detail::CubicSample(pixelSrc, nStep, nStride, fxy[2], fxy[3], a);
    return S_OK;
}

// Cubic, blue, green and red of two pixels, rounded down. Near the border alpha is written too.
PIXORA_INLINE HRESULT InterpolateSplinePixel(const uint16_t* pSrc, int32_t nWidth, int32_t nHeight,
                                             int32_t nStride, const float* fxy, uint16_t* pDst, float a) {
    CHECK_PTR(pSrc);
    CHECK_PTR(pDst);
    CHECK_PTR(fxy);
    if (!detail::HasCubicNeighbours(nWidth, nHeight, fxy[0], fxy[1]) ||
        !detail::HasCubicNeighbours(nWidth, nHeight, fxy[2], fxy[3])) {
        return InterpolateBilinearPixel_SSE41(pSrc, nWidth, nHeight, nStride, fxy, pDst);
    }
    detail::CubicPixel(pSrc, nStride, fxy[0], fxy[1], pDst, a, 0.0f);
    detail::CubicPixel(pSrc, nStride, fxy[2], fxy[3], pDst + 4, a, 0.0f);
    return S_OK;
}

}  // namespace pixora

#undef PIXORA_INLINE
