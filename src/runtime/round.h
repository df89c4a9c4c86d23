#pragma once

#include <cstdint>

#include "runtime/saturate.h"

namespace pixora {

// Cuts off towards zero from a half higher. Values below -0.5 so come out one above the nearest whole number,
// which stored edits rely on.
template <class To = int32_t>
[[gnu::always_inline]] constexpr To Round(double value) {
    return SaturatingCast<To>(value + 0.5);
}

}  // namespace pixora
