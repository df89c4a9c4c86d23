// What a photo program keeps around the selection tools.
#pragma once

#include <span>
#include <vector>

#include "editor.h"

namespace pixora::host {

// Pixels of its own with their descriptor: a selection mask, all 0 at first, or the picture of a tool.
struct Canvas {
    Canvas(int32_t width, int32_t height, PixelFormat format = PF_GRAY8);
    explicit Canvas(const BufferData& picture);  // its blue, green and red in 8 bits
    Canvas(Canvas&&) = default;

    const BufferData* Buffer() const { return &result.mask; }

    std::vector<uint8_t> samples;
    SelectionResult result;
};

// A click of the magic selection. Place and radius are shares of the picture.
struct MagicClick {
    double x, y, radius;
    uint8_t bSubtract, tolerance;
};

// Selects with some clicks in the photo.
Canvas SelectByClicks(const Editor& e, std::span<const MagicClick> clicks);

// On suit, helmet, hair and twice on the cuff of the sample portrait; one more keeps the table out.
inline constexpr MagicClick kAstronaut[] = {{.38, .65, .02, false, 25}, {.77, .85, .02, false, 25},
                                            {.48, .1, .02, false, 25},  {.28, .97, .02, false, 25},
                                            {.34, .94, .02, false, 25}, {.98, .87, .01, true, 25}};

// Sends a mask of all around what some clicks select, hair by hair. All buffers share the selection in the
// photo. A matte goes as a raw mask, so it is made at the size of the buffer.
MaskRef SendSurroundings(Editor& e, std::span<const MagicClick> clicks);

// Sends the path of a mask that has the size of the photo.
MaskRef SendSelection(Editor& e, const Canvas& mask, SelectionMaskInfo info = {});

}  // namespace pixora::host
