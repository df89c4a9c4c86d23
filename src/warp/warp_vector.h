// All warps end in one field of displacements. It maps backwards: the result at p is read at p + field(p).
#pragma once

#include <algorithm>
#include <cstdint>

#include "runtime/region_kernel.h"

namespace pixora {

// x and y, in cells of the field. None points outside the field.
using WarpVector [[gnu::vector_size(8)]] = float;

// Planes hold this, since a template argument would lose the vector's attribute.
struct WarpCell {
    WarpVector v;
};
using WarpVectorData = Plane<WarpCell>;
using ConstWarpVectorData = Plane<const WarpCell>;

// Not-a-number gives the lower end.
[[gnu::always_inline]] inline float Limited(float value, float lowest, float highest) {
    value = value > lowest ? value : lowest;
    return value < highest ? value : highest;
}

// The displacement along one side, shortened so that it ends within the field.
[[gnu::always_inline]] inline float KeptInside(float shift, int32_t position, int32_t size) {
    return Limited(shift, static_cast<float>(-position), static_cast<float>(size - 1 - position));
}

// Blends value(cell) of the four cells around a position within the plane. The last row and column stand
// alone.
template <class Cell, class Value>
[[gnu::always_inline]] inline auto SampleBetween(const Plane<Cell>& plane, float x, float y, Value value) {
    const int32_t column = std::min(static_cast<int32_t>(x), plane.width - 1);
    const int32_t row = std::min(static_cast<int32_t>(y), plane.height - 1);
    const float fx = x - static_cast<float>(column), fy = y - static_cast<float>(row);
    const Cell* const upper = plane.Row(row) + column;
    const Cell* const lower = upper + (row < plane.height - 1 ? plane.stride : 0);
    const int32_t right = column < plane.width - 1;
    const auto above = value(upper[0]) + (value(upper[right]) - value(upper[0])) * fx;
    const auto below = value(lower[0]) + (value(lower[right]) - value(lower[0])) * fx;
    return above + (below - above) * fy;
}

[[gnu::always_inline]] inline WarpVector SampleField(const ConstWarpVectorData& field, float x, float y) {
    return SampleBetween(field, x, y, [](const WarpCell& cell) { return cell.v; });
}

}  // namespace pixora
