/*
 * Copies a plane as plain bytes: the entry point works out how many bytes a row's pixels take, and
 * the region kernel hands out parts whose rows are copied one memcpy each.
 */
#include "runtime/copy_plane.h"

#include <cstring>

namespace pixora {
namespace {

HRESULT CopyRows(const RegionPart& part, Plane<const uint8_t> source, Plane<uint8_t> destination,
                 const size_t& bytes) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        std::memcpy(destination.Row(y), source.Row(y), bytes);
    }
    return S_OK;
}

// The library's copy picks its own instruction set.
using AcceleratorCopyRows = RegionKernel<Split::Rows, OneInstructionSet<&CopyRows>>;

}  // namespace

HRESULT CopyPlane(Plane<const uint8_t> source, Plane<uint8_t> destination) {
    // A 6000-pixel row of four 16-bit channels arrives with step 8: 48000 bytes.
    return AcceleratorCopyRows::Run(source, destination, static_cast<size_t>(source.width) * source.step);
}

}  // namespace pixora
