// Records that describe pictures and regions.
#pragma once

#include <cstdint>

namespace pixora {

// A rectangle of pixels; right and bottom lie just outside.
struct MVRECT {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    constexpr int32_t Width() const { return right - left; }
    constexpr int32_t Height() const { return bottom - top; }
    constexpr bool IsEmpty() const { return left >= right || top >= bottom; }
    friend constexpr bool operator==(const MVRECT&, const MVRECT&) = default;
};

}  // namespace pixora
