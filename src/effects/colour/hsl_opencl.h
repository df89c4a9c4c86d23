#pragma once

#include "effects/colour/hue_bands.h"
#include "opencl/memory_pool.h"

namespace pixora {

// Draws each curve into a row of the plane, from 0 to its width less 1, in one launch. An entry may differ by
// one from that of CurvePivots::Draw.
HRESULT UpdateMappingTable_OCL(CMemoryPool& pool, std::span<const CurvePivots> curves,
                               Plane<uint16_t> tables);

}  // namespace pixora
