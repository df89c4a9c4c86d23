// Which pixels belong to a box, a frame or a disc.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "runtime/rect.h"
#include "runtime/saturate.h"

namespace pixora {

constexpr MVRECT PixelRect(int32_t x, int32_t y) {
    return {x, y, x + 1, y + 1};
}

constexpr bool Meet(const MVRECT& a, const MVRECT& b) {
    return !Intersection(a, b).IsEmpty();
}

// The part of `area` within four edges, which are cut to whole pixels. They may be any number.
constexpr MVRECT PixelsWithin(const MVRECT& area, double left, double top, double right, double bottom) {
    const auto whole = [](double edge) { return SaturatingCast<int32_t>(edge); };
    return PartWithin(area, whole(left), whole(top), whole(right), whole(bottom));
}

// What lies above, left of, right of and below a part of `area`. Each may be empty.
constexpr std::array<MVRECT, 4> FrameAround(const MVRECT& part, const MVRECT& area) {
    return {{{area.left, area.top, area.right, part.top},
             {area.left, part.top, part.left, part.bottom},
             {part.right, part.top, area.right, part.bottom},
             {area.left, part.bottom, area.right, area.bottom}}};
}

// The pixels of `area` in one row whose squared distance from (x, y) is below the limit; all zero for none.
inline MVRECT ChordWithin(const MVRECT& area, int32_t row, int64_t x, int64_t y, int64_t limit) {
    const int64_t room = limit - 1 - (row - y) * (row - y);
    if (room < 0) return {};
    const auto half = static_cast<int64_t>(std::sqrt(room));
    return PartWithin(area, x - half, row, x + half + 1, row + 1);
}

// Calls visit(x, y) row after row, on this thread.
template <class Visit>
void ForEachPlace(const MVRECT rect, Visit visit) {
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        for (int32_t x = rect.left; x < rect.right; ++x) visit(x, y);
    }
}

}  // namespace pixora
