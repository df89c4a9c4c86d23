#pragma once

#include <cmath>

namespace pixora {

// The transfer curve of sRGB between values and linear light, both from 0 to 1.
inline double DecodeSRGB(double value) {
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
}

inline double EncodeSRGB(double linear) {
    return linear > 0.0031308 ? 1.055 * std::pow(linear, 0.4166666666666667) - 0.055 : 12.92 * linear;
}

// That of ROMM RGB, for light of any strength.
inline double EncodeROMM(double linear) {
    if (linear < 0) return 0.0;
    if (linear < 0.001953) return 16 * linear;
    return linear < 1 ? std::pow(linear, 0.5555555555555556) : 1.0;
}

}  // namespace pixora
