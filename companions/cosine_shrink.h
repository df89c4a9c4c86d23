// Noise removal by shrinking overlapping cosine transforms where their local energy is low.
//
// It works on the square roots of linear sRGB, where the noise of light is about as strong in shadows as in
// lights, turned into luminance Y and the colour differences U and V. Eight blocks of 8 x 8 pixels lie over
// each pixel, and four of them also take its colour. What the transform of a block holds is judged by the
// energy around each of its coefficients: where that is no stronger than noise would make it, the
// coefficient is removed; texture and edges, which are much stronger, stay. The means of the blocks pass the
// same way, which takes out wide blotches.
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

// The grid of blocks repeats after as many pixels in both directions.
constexpr int32_t kGridPeriod = 32;

// A picture that is part of a larger one, and where it begins on the grid of that: 0 to kGridPeriod - 1.
struct GriddedPicture {
    PictureRows rows;
    int32_t nGridX = 0;
    int32_t nGridY = 0;
};

// Writes the denoised rectangle of the picture into `result`, which has the rectangle's size.
HRESULT RemoveNoise(const GriddedPicture& picture, const MVRECT& rect, const DenoiseValues& values,
                    float fRatio, const PictureRows& result);

HRESULT MeasureNoise(const PictureRows& picture, float fRatio, DenoiseValues& values);

}  // namespace pixora::companions
