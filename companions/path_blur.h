#pragma once

#include <cstdint>
#include <span>

#include "pixora/companions/blur.h"
#include "pixora/image.h"

namespace pixora::companions {

// Gives each pixel the weighed mean colour along its path. The rows show `rect` of the picture.
HRESULT BlurAlongPath(std::span<uint16_t* const> rows, const MVRECT& rect, const BlurPath& path);

}  // namespace pixora::companions
