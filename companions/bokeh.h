#pragma once

#include <cstdint>
#include <span>

#include "pixora/companions/blur.h"
#include "runtime/region_kernel.h"

namespace pixora::companions {

// Gives each pixel of the first buffer, which stands at (x, y) of the picture, the weighed mean colour of the
// shape around it. Each further buffer gets the blur of half the radius of the one before.
HRESULT BlurToBokeh(std::span<const Plane<uint16_t>> buffers, int32_t x, int32_t y, const BokehSize& size,
                    BokehProcessMode mode, BokehShape shape);

}  // namespace pixora::companions
