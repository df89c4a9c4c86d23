#pragma once

#include <cstdint>

#include "runtime/region_kernel.h"

namespace pixora {

// Copies the pixels of a plane on all workers. Both planes have the same size and pixel step; what lies
// between their rows stays.
HRESULT CopyPlane(Plane<const uint8_t> source, Plane<uint8_t> destination);

template <class T>
HRESULT CopyPlane(Plane<const T> source, Plane<T> destination) {
    const auto bytes = [](auto* first, const auto& plane) {
        constexpr int32_t kSize = sizeof(T);
        return Plane{first, plane.width, plane.height, plane.stride * kSize, plane.step * kSize};
    };
    return CopyPlane(bytes(reinterpret_cast<const uint8_t*>(source.first), source),
                     bytes(reinterpret_cast<uint8_t*>(destination.first), destination));
}

}  // namespace pixora
