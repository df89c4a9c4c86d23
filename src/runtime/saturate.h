#pragma once

#include <limits>
#include <type_traits>

namespace pixora {

// The engine's one way from floating point to integers: towards zero, out of range gives the end of the
// range, not-a-number gives 0.
template <class To, class From>
[[gnu::always_inline]] constexpr To SaturatingCast(From value) {
    static_assert(std::is_integral_v<To> && std::is_floating_point_v<From>);
    constexpr To kLowest = std::numeric_limits<To>::lowest();
    constexpr To kHighest = std::numeric_limits<To>::max();
    // The highest value may round up to one that no longer fits, so it counts as out of range.
    if (value >= static_cast<From>(kHighest)) return kHighest;
    if (value <= static_cast<From>(kLowest)) return kLowest;
    return value == value ? static_cast<To>(value) : To{0};
}

}  // namespace pixora
