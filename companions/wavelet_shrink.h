// Noise removal by shrinking an undecimated wavelet transform where its local energy is low.
//
// It works on the square roots of the samples, where the noise of light is about as strong in shadows as in
// lights, turned into luminance Y and the colour differences U and V. Each level smooths the plane of the
// level before with taps twice as far apart; what that takes away is the level's band. Where the band is no
// stronger than noise would make it, it is removed; at edges, where it is much stronger, it stays.
#pragma once

#include <cstddef>
#include <cstdint>

#include "pixora/companions/denoise.h"
#include "pixora/image.h"

namespace pixora::companions {

// Pixels of four 16-bit samples, in one block or in rows that lie apart.
struct PictureRows {
    int32_t width = 0;
    int32_t height = 0;
    uint8_t* pFirst = nullptr;
    ptrdiff_t nStride = 0;  // bytes
    uint8_t* const* ppRows = nullptr;

    uint16_t* At(int32_t x, int32_t y) const {
        return reinterpret_cast<uint16_t*>(ppRows ? ppRows[y] : pFirst + y * nStride) + ptrdiff_t{4} * x;
    }
};

// Writes the denoised rectangle of the picture into `result`, which has the rectangle's size.
HRESULT RemoveNoise(const PictureRows& picture, const MVRECT& rect, const DenoiseValues& values, float fRatio,
                    const PictureRows& result);

HRESULT MeasureNoise(const PictureRows& picture, DenoiseValues& values);

}  // namespace pixora::companions
