// What larger eyes and a slimmer face have in common: each pixel is read from along its line to a centre.
#pragma once

#include <cmath>

#include "pixel/pixel_buffer.h"
#include "warp/falloff.h"

namespace pixora {

// By the squared distance as a share of the squared radius.
inline double Falloff(double dShare) {
    return FalloffAt(std::sqrt(dShare));
}

// How strongly the pixels of a rectangle of the picture are moved, from 0 to 65535.
struct WarpWeights {
    MVRECT rect;
    OwnedBuffer<uint16_t> plane;
};

// Writes the whole rectangle of the weights; both buffers show `area` of the picture. A pixel is read from
// further out by weight × dFactor of its distance from the centre, but from no further than the area reaches.
HRESULT WarpRadially(const PixelBuffer& in, const PixelBuffer& out, const MVRECT& area,
                     const WarpWeights& weights, int32_t nCenterX, int32_t nCenterY, double dFactor);

}  // namespace pixora
