// Strips of pixels in HSV: there, through the steps of an effect, and back.
#pragma once

#include <algorithm>

#include "pixel/change_strips.h"
#include "pixel/hsv.h"

namespace pixora {

struct HsvStrip {
    explicit HsvStrip(const RowStrip& strip) : count(strip.count) {
        RGB16ToHSVRow(strip.pixels, H, S, V, count);
        strip.PrefetchNext();
    }
    void Store(uint16_t* pixels) const { HSVToRGB16Row(H, S, V, pixels, count); }

    alignas(32) StripOf<> H, S, V;
    const int32_t count;
};

// Limits a saturation or value.
[[gnu::always_inline]] constexpr int32_t LimitHsv(int32_t level) {
    return std::min(std::max(level, 0), kHsvFull);
}

}  // namespace pixora
