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

// A position within a side of a plane.
struct CellPosition {
    int32_t cell;
    float fraction;

    [[gnu::always_inline]] static CellPosition Of(float position, int32_t size) {
        const int32_t cell = std::min(static_cast<int32_t>(position), size - 1);
        return {cell, position - static_cast<float>(cell)};
    }
};

// Blends value(cell) of the four cells around a position. The last row and column stand alone.
template <class Cell, class Value>
[[gnu::always_inline]] inline auto SampleBetween(const Plane<Cell>& plane, CellPosition x, CellPosition y,
                                                 Value value) {
    const Cell* const upper = plane.Row(y.cell) + x.cell;
    const Cell* const lower = upper + (y.cell < plane.height - 1 ? plane.stride : 0);
    const int32_t right = x.cell < plane.width - 1;
    const auto above = value(upper[0]) + (value(upper[right]) - value(upper[0])) * x.fraction;
    const auto below = value(lower[0]) + (value(lower[right]) - value(lower[0])) * x.fraction;
    return above + (below - above) * y.fraction;
}

[[gnu::always_inline]] inline WarpVector SampleField(const ConstWarpVectorData& field, CellPosition x,
                                                     CellPosition y) {
    return SampleBetween(field, x, y, [](const WarpCell& cell) { return cell.v; });
}

[[gnu::always_inline]] inline WarpVector SampleField(const ConstWarpVectorData& field, float x, float y) {
    return SampleField(field, CellPosition::Of(x, field.width), CellPosition::Of(y, field.height));
}

}  // namespace pixora
