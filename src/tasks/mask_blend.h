#pragma once

#include "tasks/mask_view.h"

namespace pixora {

enum class BlendRounding { Down, Nearest };

// Takes each pixel as far towards the target as its mask says: not at all at 0, all the way at the maximum.
// Alpha stays. The three have one size, and the mask has passed CheckMask.
HRESULT BlendUnderMask(const PixelBuffer& target, const PixelBuffer& picture, const MaskView& mask,
                       BlendRounding eRounding);

}  // namespace pixora
