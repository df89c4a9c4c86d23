// Between a row of pixels and the rows of its blue, green and red planes.
#pragma once

#include <array>
#include <cstdint>

namespace pixora {

inline void SplitPlanes(const uint16_t* pixels, int32_t count, std::array<uint16_t*, 3> planes) {
    for (int32_t x = 0; x < count; ++x, pixels += 4) {
        for (int32_t c = 0; c < 3; ++c) planes[c][x] = pixels[c];
    }
}

// Alpha becomes 0.
inline void JoinPlanes(std::array<const uint16_t*, 3> planes, int32_t count, uint16_t* pixels) {
    for (int32_t x = 0; x < count; ++x, pixels += 4) {
        for (int32_t c = 0; c < 3; ++c) pixels[c] = planes[c][x];
        pixels[3] = 0;
    }
}

}  // namespace pixora
