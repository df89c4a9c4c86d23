#pragma once

#include <cstddef>
#include <cstdint>

namespace pixora::platform {

// Has `count` elements from first[offset] on brought to the cache. For kernels that load in bursts and
// calculate in between, which the processor does not foresee. They may lie outside the buffer: none is read.
template <class T>
[[gnu::always_inline]] inline void Prefetch(const T* first, size_t offset, size_t count) {
    constexpr size_t kLine = 64;
    const uintptr_t start = reinterpret_cast<uintptr_t>(first) + offset * sizeof(T);
    for (size_t i = 0; i < count * sizeof(T); i += kLine)
        __builtin_prefetch(reinterpret_cast<void*>(start + i));
}

}  // namespace pixora::platform
