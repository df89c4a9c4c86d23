#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "pixel/hsv.h"
#include "pixel/working_space.h"

namespace pixora {

// A colour that the user has picked, in the HSV of the working space. Grey has hue 0.
struct PickedColour {
    int32_t H = 0, S = 0, V = 0;

    // Samples are limited to the range of their space. Nothing for another space than SRGB_SPACE and
    // ROMMRGB_SPACE.
    static std::optional<PickedColour> From(int32_t nRed, int32_t nGreen, int32_t nBlue,
                                            int32_t nColorSpace) {
        if (nColorSpace != SRGB_SPACE && nColorSpace != ROMMRGB_SPACE) return {};
        const auto limit = [](int32_t sample) { return static_cast<uint16_t>(std::clamp(sample, 0, 65535)); };
        uint16_t red = limit(nRed), green = limit(nGreen), blue = limit(nBlue);
        if (nColorSpace == SRGB_SPACE) SRGB8ToROMMRGB16(red, green, blue, 65535, true);
        PickedColour colour;
        RGB16ToHSV(red, green, blue, colour.H, colour.S, colour.V);
        return colour;
    }
};

}  // namespace pixora
