#pragma once

#include <cstddef>
#include <cstdint>

#include "pixora/result.h"

namespace pixora {

// Writes the first texels of the one sequence that all grain is made of: Gaussian noise around 32768. Stored
// edits rely on every one of them.
HRESULT GenerateGrainTexture(uint16_t* pTexels, size_t nTexels);

}  // namespace pixora
