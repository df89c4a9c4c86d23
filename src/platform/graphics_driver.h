#pragma once

#include <cstdint>
#include <optional>

namespace pixora::platform {

// What the driver of an Intel graphics processor tells about it.
struct GraphicsDriver {
    uint32_t nPlatformCode = 0;
    uint32_t nFileVersion = 0;  // major version in the high half, minor in the low; 0: none was found
};

// This system has no interface through which to ask.
inline std::optional<GraphicsDriver> QueryGraphicsDriver() {
    return std::nullopt;
}

}  // namespace pixora::platform
