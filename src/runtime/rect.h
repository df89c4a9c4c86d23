// Sums with rectangles. An empty rectangle has no place: it adds nothing to a union and does not grow.
#pragma once

#include <algorithm>
#include <cstdint>

#include "pixora/image.h"

namespace pixora {

// The part of `area` within four edges that may lie anywhere; all zero where there is none.
constexpr MVRECT PartWithin(const MVRECT& area, int64_t left, int64_t top, int64_t right, int64_t bottom) {
    const auto within = [](int64_t value, int32_t first, int32_t end) {
        return static_cast<int32_t>(std::min<int64_t>(std::max<int64_t>(value, first), end));
    };
    const MVRECT part{within(left, area.left, area.right), within(top, area.top, area.bottom),
                      within(right, area.left, area.right), within(bottom, area.top, area.bottom)};
    return part.IsEmpty() ? MVRECT{} : part;
}

constexpr MVRECT Intersection(const MVRECT& a, const MVRECT& b) {
    return PartWithin(a, b.left, b.top, b.right, b.bottom);
}

// The box around both.
constexpr MVRECT Union(const MVRECT& a, const MVRECT& b) {
    if (a.IsEmpty()) return b;
    if (b.IsEmpty()) return a;
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
            std::max(a.bottom, b.bottom)};
}

constexpr MVRECT GrowWithin(const MVRECT& rect, int64_t margin, const MVRECT& area) {
    if (rect.IsEmpty()) return {};
    return PartWithin(area, rect.left - margin, rect.top - margin, rect.right + margin, rect.bottom + margin);
}

constexpr MVRECT Moved(const MVRECT& rect, int32_t dx, int32_t dy) {
    return {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
}

// Also for an empty rectangle, whose place counts here. False for one that is turned inside out.
constexpr bool Contains(const MVRECT& area, const MVRECT& rect) {
    return area.left <= rect.left && rect.left <= rect.right && rect.right <= area.right &&
           area.top <= rect.top && rect.top <= rect.bottom && rect.bottom <= area.bottom;
}

// The rectangle as seen from the top left corner of the frame.
constexpr MVRECT RelativeTo(const MVRECT& rect, const MVRECT& frame) {
    return {rect.left - frame.left, rect.top - frame.top, rect.right - frame.left, rect.bottom - frame.top};
}

}  // namespace pixora
