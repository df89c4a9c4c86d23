#pragma once

#include <cmath>

#include "pixel/angles.h"

namespace pixora {

// How strongly a round warp acts: from 1 in its middle to 0 at a distance of 1.
inline double FalloffAt(double dDistance) {
    return std::pow((std::cos(kHostPi * dDistance) + 1) / 2, 0.7);
}

}  // namespace pixora
