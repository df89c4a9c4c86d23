// Ways that cling to the edges of a picture.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "colour_planes.h"

namespace pixora::segmentation {

// Neighbouring pixels from one end to the other, with both ends.
using Way = std::vector<PixelPoint>;

struct WayRules {
    int32_t nMargin = 40;  // by which a way may leave the box around its ends
    float fPull = 1.0f;    // 0 makes edges no cheaper than anything else
};

// Of the Sobel filter in the strongest colour, with the border repeated.
struct Gradient {
    int32_t gx, gy;

    int32_t Strength() const { return std::min((std::abs(gx) + std::abs(gy)) / 4, 255); }
};
Gradient StrongestGradient(const ColourPlanes& picture, int32_t x, int32_t y);

Way FindCheapestWay(const ColourPlanes& picture, PixelPoint from, PixelPoint to, const WayRules& rules);

}  // namespace pixora::segmentation
