#pragma once

#include <cstdint>

#include "runtime/check.h"
#include "runtime/region_kernel.h"

namespace pixora::companions {

// Whether a record gives its rows as one block or as a table of pointers.
enum class Rows { Contiguous, Chunked };

// A stride in bytes that suits rows of 16-bit samples.
constexpr bool IsStrideOf(int32_t nStride, int32_t nWidth, int32_t nChannels) {
    return nStride / 2 / nChannels >= nWidth && nStride % 2 == 0;
}

// Checks the rows that a record describes: 16-bit samples, nChannels a pixel, nStride bytes apart.
inline HRESULT ReadSamples(void* pData, int32_t nWidth, int32_t nHeight, int32_t nStride, int32_t nChannels,
                           Plane<uint16_t>& samples) {
    CHECK_PTR(pData);
    if (nWidth < 1 || nHeight < 1 || !IsStrideOf(nStride, nWidth, nChannels)) return E_INVALIDARG;
    samples = {static_cast<uint16_t*>(pData), nWidth, nHeight, static_cast<size_t>(nStride / 2), nChannels};
    return S_OK;
}

}  // namespace pixora::companions
