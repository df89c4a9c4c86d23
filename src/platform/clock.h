#pragma once

#include <chrono>
#include <cstdint>

namespace pixora::platform {

// Both count from the same unknown moment and never run backwards.
inline double Seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

inline int64_t Milliseconds() {
    using std::chrono::duration_cast, std::chrono::milliseconds;
    return duration_cast<milliseconds>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace pixora::platform
