#include "strategies/polygon.h"

#include "runtime/check.h"
#include "runtime/round.h"
#include "strategies/flood_fill.h"

namespace pixora {
namespace {

// One sample for each column and one for each row leave no gap at any slope. Single precision may miss the
// ends of a steep edge, so the samples are held between them.
void DrawLine(PixelPoint from, PixelPoint to, MaskPlane mask, uint8_t value) {
    if (from == to) return;
    const auto [left, right] = std::minmax(from.x, to.x);
    const auto [top, bottom] = std::minmax(from.y, to.y);
    const float slope =
        left == right ? 0 : static_cast<float>(to.y - from.y) / static_cast<float>(to.x - from.x);
    const float intercept = static_cast<float>(to.y) - static_cast<float>(to.x) * slope;
    const auto nearest = [](float place, int32_t first, int32_t last) {
        return std::clamp(Round(place), first, last);
    };
    for (int32_t x = left; x <= right; ++x)
        *mask.At(x, nearest(static_cast<float>(x) * slope + intercept, top, bottom)) = value;
    for (int32_t y = top; y <= bottom; ++y)
        *mask.At(slope == 0 ? from.x : nearest((static_cast<float>(y) - intercept) / slope, left, right), y) =
            value;
}

void DrawEdges(std::span<const PixelPoint> vertices, MaskPlane mask, uint8_t value) {
    if (vertices.size() == 1) *mask.At(vertices[0].x, vertices[0].y) = value;
    for (size_t i = 0; i < vertices.size(); ++i)
        DrawLine(vertices[i], vertices[(i + 1) % vertices.size()], mask, value);
}

}  // namespace

// While the outside is cleared, the edges stand in the mask itself, as walls of 0.
HRESULT FillPolygon(std::span<const PixelPoint> vertices, MaskPlane mask) {
    std::vector<RowSpan> border{{0, 0, mask.width}, {mask.height - 1, 0, mask.width}};
    for (int32_t y = 0; y < mask.height; ++y)
        border.insert(border.end(), {{y, 0, 1}, {y, mask.width - 1, mask.width}});
    CHECK_HR(FillPlane(mask, 255));
    DrawEdges(vertices, mask, 0);
    FloodFill(mask, std::move(border));
    DrawEdges(vertices, mask, 255);
    return S_OK;
}

}  // namespace pixora
