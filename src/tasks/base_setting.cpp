/*
 * Copies a setting's mask list, folding warp masks into one entry.
 */
#include "tasks/base_setting.h"

#include <algorithm>

namespace pixora {

std::vector<MaskRef> CBaseMaskSettingArray::GetMaskList() const {
    constexpr MaskRef kWarps{MASK_TYPE_WARP, 0};
    std::vector<MaskRef> masks;
    // Brush 3, warp 5, brush 3, warp 8 become brush 3, warp 0, brush 3.
    for (const MaskRef& mask : vecMasks) {
        if (mask.nMaskType != MASK_TYPE_WARP) {
            masks.push_back(mask);
        } else if (std::ranges::count(masks, kWarps) == 0) {
            masks.push_back(kWarps);
        }
    }
    return masks;
}

}  // namespace pixora
