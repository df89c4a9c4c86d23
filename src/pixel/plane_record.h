// The same samples as a plane, which kernels take, and as the record in which masks and pictures travel.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "pixora/image.h"
#include "runtime/region_kernel.h"

namespace pixora {

// Of a mask with one byte a pixel.
inline Plane<uint8_t> SamplesOf(const BufferData& mask) {
    return {mask.pBuffer, mask.nWidth, mask.nHeight, static_cast<size_t>(mask.nStride)};
}

// For grey planes of 8 or 16 bits, and pictures of four 16-bit samples a pixel.
template <class Sample>
BufferData Describe(Plane<Sample> plane) {
    BufferData data;
    data.pBuffer = reinterpret_cast<uint8_t*>(const_cast<std::remove_const_t<Sample>*>(plane.first));
    data.nWidth = plane.width;
    data.nHeight = plane.height;
    data.nStride = static_cast<int32_t>(plane.stride * sizeof(Sample));
    data.ePixelFormat = sizeof(Sample) == 1 ? PF_GRAY8 : plane.step == 1 ? PF_GRAY16 : PF_BGRA64;
    return data;
}

}  // namespace pixora
