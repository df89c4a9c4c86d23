// Launching a kernel:
//
//   OclLaunch(pool, {"mapping.cl", "DoMappingAvoidHueShiftEX_Fast"}, in.nWidth, in.nHeight,
//             {OclReads(in), OclWrites(out), OclTable(entries)});
//
// runs this function of OCLKernels/mapping.cl once for each pixel:
//
//   __kernel void DoMappingAvoidHueShiftEX_Fast(RANGE, READS(ushort, in), WRITES(ushort, out),
//                                               TABLE(int, table))
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <ranges>
#include <type_traits>

#include "opencl/memory_pool.h"
#include "opencl/status.h"
#include "pixel/pixel_buffer.h"

namespace pixora {

struct OclKernelName {
    const char* szFile;  // in the folder OCLKernels beside the module
    const char* szKernel;
    bool bScrambled = true;  // read from the file with the ending .ecl
};

// An argument only looks at the value or plane that it is made from, so make it in the call of OclLaunch.
struct OclArgument {
    enum class Kind { Value, Table, ReadPlane, WrittenPlane };

    Kind eKind;
    const void* pFirst;
    size_t nBytes;
    size_t nElementBytes = 1;
    size_t nStride = 0;  // elements from row to row
};

// A number, or a struct of numbers that the kernel file declares alike. All are 4 bytes wide.
template <class T>
    requires std::is_trivially_copyable_v<T> && (alignof(T) == 4)
OclArgument OclValue(const T& value) {
    return {OclArgument::Kind::Value, &value, sizeof(T)};
}

// Copied to the device for the call, since other blocks read it at the same time. An empty one arrives as a
// null pointer.
OclArgument OclTable(const std::ranges::contiguous_range auto& table) {
    return {OclArgument::Kind::Table, std::ranges::data(table), std::ranges::size(table) * sizeof(table[0])};
}

// A picture or plane, or any view of one; without samples it arrives as a null pointer. One in a block of the
// pool goes to the device and stays there. Any other is lent for the call, and is back when that returns.
template <class T>
OclArgument OclReads(const Plane<T>& plane) {
    const size_t elements = (plane.height - 1) * plane.stride + static_cast<size_t>(plane.width) * plane.step;
    return {OclArgument::Kind::ReadPlane, plane.first, elements * sizeof(T), sizeof(T), plane.stride};
}
template <class T>
OclArgument OclReads(const BasicPixelBuffer<T>& buffer) {
    return OclReads(buffer.View());
}

// The same for one that the kernel writes, and may read too.
OclArgument OclWrites(const auto& plane) {
    OclArgument argument = OclReads(plane);
    argument.eKind = OclArgument::Kind::WrittenPlane;
    return argument;
}

// Runs the kernel on the pool's device for each place of a rectangle, and waits for its end. Any number of
// threads may launch at once. Throws what OclGuarded catches.
void OclLaunch(CMemoryPool& pool, const OclKernelName& name, int32_t nWidth, int32_t nHeight,
               std::initializer_list<OclArgument> arguments);

}  // namespace pixora
