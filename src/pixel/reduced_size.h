#pragma once

#include <algorithm>
#include <cstdint>

#include "pixora/image.h"

namespace pixora {

// The size at which a picture is measured: a quarter of its width, but no less than 1024 pixels and never
// more than there are.
constexpr MVRECT ReducedRect(int32_t nWidth, int32_t nHeight) {
    const int32_t width = std::min(std::max(nWidth / 4, 1024), nWidth);
    return {0, 0, width, static_cast<int32_t>(std::max<int64_t>(1, int64_t{nHeight} * width / nWidth))};
}

}  // namespace pixora
