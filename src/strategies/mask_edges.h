// Moves and softens the edges of a mask. It gets other memory, and stays as it was for a radius of 0.
#pragma once

#include "strategies/mask_plane.h"

namespace pixora {

// A negative radius shrinks it.
HRESULT GrowMask(OwnedMask& mask, int32_t nRadius);

// By a box blur.
HRESULT FeatherMask(OwnedMask& mask, int32_t nRadius);

}  // namespace pixora
