#pragma once

#include <algorithm>
#include <span>

#include "strategies/mask_plane.h"

namespace pixora {

struct PixelPoint {
    int32_t x = 0;
    int32_t y = 0;

    friend bool operator==(const PixelPoint&, const PixelPoint&) = default;
};

constexpr PixelPoint NearestPixel(const MVRECT& area, int32_t x, int32_t y) {
    return {std::clamp(x, area.left, area.right - 1), std::clamp(y, area.top, area.bottom - 1)};
}

constexpr int64_t SquaredDistance(PixelPoint a, PixelPoint b) {
    const int64_t dx = a.x - b.x, dy = a.y - b.y;
    return dx * dx + dy * dy;
}

// Closes the polygon and writes all samples: 0 for what can be reached from the border by steps up, down,
// left and right without touching an edge, else 255. There is at least one vertex, and all lie in the mask.
HRESULT FillPolygon(std::span<const PixelPoint> vertices, MaskPlane mask);

}  // namespace pixora
