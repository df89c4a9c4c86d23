#pragma once

#include <cstdint>

#include "pixora/companions/blur.h"
#include "runtime/region_kernel.h"

namespace pixora::companions {

// Gives each pixel the weighed mean colour of the shape around it. The first one stands at (x, y) of the
// picture.
HRESULT BlurToBokeh(Plane<uint16_t> pixels, int32_t x, int32_t y, const BokehSize& size,
                    BokehProcessMode mode, BokehShape shape);

}  // namespace pixora::companions
