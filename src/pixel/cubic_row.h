// Cubic samples for a strip of pixels at a time, for kernels that move pixels. The colours lie within 1 of
// InterpolatePixel with tension 0.5, and are the same in all instruction sets and for every block.
#pragma once

#include <cstdint>

#include "pixel/pixel_buffer.h"
#include "pixora/image.h"

namespace pixora {

// The part of a picture that a block has. It must hold the picture's pixels from one to the left of and above
// each position to two to the right of and below it.
struct PictureWindow {
    PixelBuffer pixels;
    int32_t nLeft = 0;  // where they lie in the picture
    int32_t nTop = 0;
    int32_t nPictureWidth = 0;
    int32_t nPictureHeight = 0;
};

// Pixel i of the strip is read at (x + i + dx[i], y + dy[i]) of the picture. Place and shift are kept apart
// because their sum is too coarse in single precision.
struct ShiftedStrip {
    static constexpr int32_t kSize = 64;

    int32_t x = 0;
    int32_t y = 0;
    int32_t count = 0;  // up to kSize
    float dx[kSize];
    float dy[kSize];
};

// Writes the strip's pixels: colours up to the source's nChannelBoundary, bilinear near the picture's border,
// and the alpha of the nearest pixel. Positions are limited to the picture. Bit i of the answer tells that
// position i lay a pixel or more outside, or was no number.
uint64_t SampleCubicStrip(const PictureWindow& source, const ShiftedStrip& strip, uint16_t* pixels);

// The same with a place for each colour: blue, green and red. Alpha and the answer go with green.
uint64_t SampleCubicStrip(const PictureWindow& source, const ShiftedStrip (&colours)[3], uint16_t* pixels);

}  // namespace pixora
