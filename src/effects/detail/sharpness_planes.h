// Pixels as lightness and two chroma values: L*a*b* in the working space, YUV where the largest sample is
// 255.
#pragma once

#include <algorithm>
#include <cstdint>

#include "pixel/pixel_buffer.h"
#include "runtime/saturate.h"

namespace pixora {

constexpr int32_t kLargestSharpnessRadius = 15;

// In the whole pixels that a blur reads.
inline int32_t RoundedRadius(float fRadius) {
    return SaturatingCast<int32_t>(fRadius + 0.5f);
}
inline bool IsSharpnessRadius(float fRadius) {
    const int32_t nRadius = RoundedRadius(fRadius);
    return nRadius >= 1 && nRadius <= kLargestSharpnessRadius;
}

// On a buffer of another size. The render judges the radius that the host sent: a bad one stays so, and a
// good one does not get there.
constexpr float kSmallestScaledRadius = 1.6f;
inline void SetScaledRadius(float& fRadius, float fScaled) {
    if (!IsSharpnessRadius(fRadius)) return;
    fRadius = std::clamp<float>(fScaled, kSmallestScaledRadius, kLargestSharpnessRadius);
}

// A piece of a row, small enough to stay in the cache between two conversions.
struct LumiStrip {
    static constexpr int32_t kMost = 256;

    uint16_t luma[kMost];  // 0 to the largest sample
    int32_t chroma1[kMost];
    int32_t chroma2[kMost];

    void Read(const uint16_t* pPixels, int32_t nCount, int32_t nBoundary);
    void Write(uint16_t* pPixels, int32_t nCount, int32_t nBoundary) const;  // alpha stays
};

// The lightness of a picture as a plane of the same size.
HRESULT RGBToLumiColorSpace(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelLumiDst);

}  // namespace pixora
