// For the tests of light.
#pragma once

#include <algorithm>

#include "effects/light/light_info.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora::testing {

template <class Grey>
GuardedPlane<uint16_t> GreyPicture(int32_t width, int32_t height, Grey grey) {
    GuardedPlane<uint16_t> picture(width, height);
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) std::fill_n(picture.View().At(x, y), 3, grey(x, y));
    }
    return picture;
}

// A ramp from black to white with one dark line across it.
inline GuardedPlane<uint16_t> Card() {
    return GreyPicture(256, 128, [](int32_t x, int32_t y) { return y == 64 ? x * x / 2 : x * x; });
}

// As many pixels in every bin.
inline LightInfoResult EvenLightInfo() {
    LightInfoResult info{.fMaxGradient = 0, .fMinGradient = -10};
    info.nLevel0001.fill(100);
    info.nLevelMax.fill(60000);
    for (uint32_t i = 0; i < 256; ++i) info.pnLumiDistribution[i] = 100 * (i + 1);
    return info;
}

}  // namespace pixora::testing
