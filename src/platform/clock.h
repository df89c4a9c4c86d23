#pragma once

#include <chrono>

namespace pixora::platform {

// Counts from an unknown moment and never runs backwards.
inline double Seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace pixora::platform
