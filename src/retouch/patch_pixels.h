// What spots and objects have in common as they work on pixels.
#pragma once

#include "pixel/pixel_buffer.h"

namespace pixora {

// Parts of the picture, neither of them empty.
struct PatchRects {
    MVRECT source;       // what an edit takes its content from
    MVRECT destination;  // what it changes

    friend bool operator==(const PatchRects&, const PatchRects&) = default;
};

// For the log: the picture, and the two rectangles of an edit that misses it under their names.
void LogMisplaced(const char* szGenerator, const MVRECT& picture, const PatchRects& rects,
                  const char* szSource, const char* szDestination);

// No edit changes alpha, so a patch has its shape there: only pixels above 0 are pasted.
inline constexpr int32_t kShapeSample = 3;

// Heals and objects are made on sRGB values, and the way there and back clips wide colours and rounds fine
// ones. So a row in the working space takes new colours only where its encoded form has changed, from
// `before` to `after`. That is used up.
void TakeBackChanges(ColorSpace eEncoding, const uint16_t* before, uint16_t* after, int32_t count,
                     uint16_t* row);

}  // namespace pixora
