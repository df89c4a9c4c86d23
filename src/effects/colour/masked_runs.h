#pragma once

#include <span>

#include "pixel/hsv_run.h"
#include "tasks/mask_view.h"

namespace pixora {

// E_INVALIDARG unless there are entries, and for each a mask that suits the picture.
inline HRESULT CheckMasks(std::span<const MaskView> masks, size_t nEntries, const PixelBuffer& picture) {
    if (masks.empty() || masks.size() != nEntries) return E_INVALIDARG;
    for (const MaskView& mask : masks) CHECK_HR(CheckMask(mask, picture));
    return S_OK;
}

}  // namespace pixora
