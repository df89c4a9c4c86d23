// Planes of one byte a pixel, as all selection tools read and write them.
#pragma once

#include <cstdint>
#include <cstring>

#include "pixel/pixel_buffer.h"

namespace pixora {

using MaskPlane = Plane<uint8_t>;
using ConstMaskPlane = Plane<const uint8_t>;
using OwnedMask = OwnedBuffer<uint8_t>;

// The same samples, seen through a rectangle that lies inside the plane.
template <class T>
Plane<T> SubPlane(const Plane<T>& plane, const MVRECT& rect) {
    return {plane.At(rect.left, rect.top), rect.Width(), rect.Height(), plane.stride, plane.step};
}

HRESULT FillPlane(MaskPlane plane, uint8_t value);

// A copy without padding.
HRESULT CopyMask(ConstMaskPlane plane, OwnedMask& copy);

// Where writing the output could change the input, the input becomes a view of `copy`.
HRESULT KeepApart(ConstMaskPlane& input, ConstMaskPlane output, OwnedMask& copy);

// The first column from x on that has the value, or `end`.
inline int32_t FindValue(const uint8_t* row, int32_t x, int32_t end, uint8_t value) {
    const void* const found = std::memchr(row + x, value, end - x);
    return found ? static_cast<int32_t>(static_cast<const uint8_t*>(found) - row) : end;
}

inline bool AreEightOf(const uint8_t* samples, uint8_t value) {
    uint64_t eight;
    std::memcpy(&eight, samples, sizeof(eight));
    return eight == value * uint64_t{0x0101010101010101};
}

// The first column from x on that has another value, or `end`.
inline int32_t EndOfValue(const uint8_t* row, int32_t x, int32_t end, uint8_t value) {
    while (end - x >= 8 && AreEightOf(row + x, value)) x += 8;
    while (x < end && row[x] == value) ++x;
    return x;
}

// Where the samples of this value begin that lie just left of column x.
inline int32_t StartOfValue(const uint8_t* row, int32_t x, uint8_t value) {
    while (x >= 8 && AreEightOf(row + x - 8, value)) x -= 8;
    while (x > 0 && row[x - 1] == value) --x;
    return x;
}

}  // namespace pixora
