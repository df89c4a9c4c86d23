// Mapping tables laid onto pictures by an OpenCL device.
#pragma once

#include <cstdint>
#include <span>

#include "opencl/memory_pool.h"
#include "pixel/pixel_buffer.h"

namespace pixora {

// As CRGBMappingStrategy::ApplyMappingAvoidHueShiftEX, for a table of 65536 entries. They may reach
// INT32_MAX; the result is limited at the end.
HRESULT ApplyMappingAvoidHueShift_OCL(CMemoryPool& pool, const PixelBuffer& pixelBufferSrc,
                                      const PixelBuffer& pixelBufferDst, std::span<const uint32_t> table);

}  // namespace pixora
