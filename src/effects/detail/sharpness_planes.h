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
struct LumiRun {
    static constexpr int32_t kMost = 256;

    uint16_t luma[kMost];  // 0 to the largest sample
    int32_t chroma1[kMost];
    int32_t chroma2[kMost];

    void Read(const uint16_t* pPixels, int32_t nCount, int32_t nBoundary);
    void Write(uint16_t* pPixels, int32_t nCount, int32_t nBoundary) const;  // alpha stays
};

// Hands the pixels of a part to change(run, x, y, count), piece by piece. What that leaves in the run is
// written if it answers true.
template <class Change>
void ChangeRuns(const RegionPart& part, const Plane<const uint16_t>& source,
                const Plane<uint16_t>& destination, int32_t nBoundary, Change change) {
    LumiRun run;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += LumiRun::kMost) {
            const int32_t count = std::min(LumiRun::kMost, part.source.right - x);
            run.Read(source.At(x, y), count, nBoundary);
            if (change(run, x, y, count)) run.Write(destination.At(x, y), count, nBoundary);
        }
    }
}

// The lightness of a picture as a plane of the same size.
HRESULT RGBToLumiColorSpace(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelLumiDst);

}  // namespace pixora
