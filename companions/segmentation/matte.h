#pragma once

#include "colour_planes.h"

namespace pixora::segmentation {

// The steps from a hard mask to its matte, in their order.
struct MatteRecipe {
    int32_t nRadius = 0;  // of the guided filter
    float fSoftness = 2;
    float fGain = 1.3f;  // contrast around the level
    int32_t nLevel = 128;
    float fFeatherShare = 0;  // of a box blur that is mixed in
    int32_t nFeatherRadius = 0;
    bool bInvert = false;
    float fOpacity = 1;
};

// Writes `rect` of the matte into `output`, which may overlap the hard mask. It costs by the length of the
// mask's edge.
HRESULT MakeMatte(const ColourPlanes& picture, ConstMaskPlane hard, const MatteRecipe& recipe,
                  const MVRECT& rect, MaskPlane output);

// share * a + (1 - share) * b, rounded.
inline uint8_t Mixed(double share, int32_t a, int32_t b) {
    return static_cast<uint8_t>(share * a + (1 - share) * b + 0.5);
}

}  // namespace pixora::segmentation
