// The mathematics of healing. Some pixels of a patch take the texture of another place and the colours of
// their surroundings: their Laplacian is that of the source, and they meet the known pixels around them.
#pragma once

#include <cstdint>

#include "pixora/result.h"
#include "runtime/region_kernel.h"

namespace pixora {

// Three planes of one size; source and target have four samples a pixel. Nothing flows across their edges.
struct HealPatch {
    Plane<const uint16_t> source;
    Plane<const uint8_t> unknown;  // 0: the pixel keeps its target value
    Plane<uint16_t> target;
    int32_t nBoundary = 65535;  // the largest sample

    // What the picture's border has cut off at the left and the top. The first pass counts its pixels from
    // the uncut corner.
    int32_t nCutColumns = 0;
    int32_t nCutRows = 0;
};

// Writes blue, green and red of the unknown pixels into the target, on the calling thread; without any known
// pixel they are the source's. A first pass over every fourth pixel gives the second its start. Both stop at
// a tolerance that leaves about one level of 255 on average. A failure writes nothing.
HRESULT SolveHeal(const HealPatch& patch);

}  // namespace pixora
