/*
 * Holds the log lines for an edit that misses the picture, and the step that carries changed
 * colours back into a working-space row.
 */
#include "retouch/patch_pixels.h"

#include <algorithm>

#include "pixel/working_space.h"
#include "runtime/log.h"

namespace pixora {

void LogMisplaced(const char* szGenerator, const MVRECT& picture, const PatchRects& rects,
                  const char* szSource, const char* szDestination) {
    for (const auto& [szName, r] :
         {std::pair{"SrcROI", picture}, {szSource, rects.source}, {szDestination, rects.destination}}) {
        DbgLog("[%s] %s: left(%d), right(%d), top(%d), bottom(%d)", szGenerator, szName, r.left, r.right,
               r.top, r.bottom);
    }
}

void TakeBackChanges(ColorSpace eEncoding, const uint16_t* before, uint16_t* after, int32_t count,
                     uint16_t* row) {
    const auto hasChanged = [&](int32_t x) {
        const uint16_t *const a = before + 4 * x, *const b = after + 4 * x;
        return a[0] != b[0] || a[1] != b[1] || a[2] != b[2];
    };
    // Changed pixels are converted in runs. With pixels 1 and 2 of 5 changed, the inner loop stops
    // at x = 3, two pixels are converted in place in `after`, and the outer step goes on at 4,
    // since 3 is known to be unchanged.
    for (int32_t x = 0; x < count; ++x) {
        const int32_t first = x;
        while (x < count && hasChanged(x)) ++x;
        if (x == first) continue;
        g_ROMMRGBColorContext.RowToProPhotoRGB(eEncoding, after + 4 * first, x - first);
        for (int32_t i = first; i < x; ++i) std::copy_n(after + 4 * i, 3, row + 4 * i);
    }
}

}  // namespace pixora
