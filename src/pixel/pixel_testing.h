// For tests and benchmarks of everything that works on pixel buffers.
#pragma once

#include "pixel/pixel_buffer.h"

namespace pixora::testing {

// 16-bit samples as a render hands them to an engine.
inline PixelBuffer BufferOf(Plane<uint16_t> plane, ColorSpace space = ROMMRGB_SPACE) {
    return {.pBuffer = plane.first,
            .nWidth = plane.width,
            .nHeight = plane.height,
            .nStride = static_cast<int32_t>(plane.stride),
            .nColorDepth = 16,
            .nChannelBoundary = 65535,
            .nChannel = plane.step,
            .eColorSpace = space};
}

}  // namespace pixora::testing
