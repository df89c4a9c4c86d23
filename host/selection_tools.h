// What a photo program keeps around the selection tools.
#pragma once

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

// Sends the path of a mask that has the size of the photo.
MaskRef SendSelection(Editor& e, const Canvas& mask, SelectionMaskInfo info = {});

}  // namespace pixora::host
