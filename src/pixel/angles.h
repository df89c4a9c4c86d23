#pragma once

#include <cmath>

namespace pixora {

// Hosts calculate their regions and points with this value, and stored edits were made with it.
inline constexpr double kHostPi = 3.141592654;

// The angle of a turned rectangle or ellipse; 0 for one that is too small to count.
inline double TurnInRadians(float fDegrees) {
    const double radians = std::fmod(double{fDegrees}, 360.0) * kHostPi / 180;
    return std::abs(radians) < 0.001 ? 0 : radians;
}

}  // namespace pixora
