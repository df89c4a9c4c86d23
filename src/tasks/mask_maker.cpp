/*
 * Lists the masks that a setting names, in a form that serves as a key for drawn slots, and fills
 * masks with one value.
 */
#include "tasks/mask_maker.h"

#include <set>

#include "runtime/each_row.h"

namespace pixora {

std::vector<MaskName> MasksOf(const CBaseTaskInfo& task) {
    if (task.eCategory != CATEGORY_MASK_ARRAY) return {};
    const auto& setting = static_cast<const CBaseMaskSettingArray&>(task);
    // The set sorts the identifiers and drops repeated ones: warps 7, 3, 7 become 3, 7. Settings
    // that list the same warps in another order thus get equal names.
    std::set<int32_t> warps;
    for (const auto& [eType, nMaskID] : setting.vecMasks) {
        if (eType == MASK_TYPE_WARP) warps.insert(nMaskID);
    }
    std::vector<MaskName> names;
    for (const auto& [eType, nMaskID] : setting.GetMaskList()) {
        MaskName& name = names.emplace_back(eType, nMaskID);
        if (eType == MASK_TYPE_WARP) name.vecWarpIDs.assign(warps.begin(), warps.end());
    }
    return names;
}

HRESULT FillMask(const BufferData& mask, int32_t nValue) {
    return WithSamples(mask, [&]<class Sample>(Plane<Sample> samples) {
        return ForEachRow(samples.Rect(), [&](int32_t y) {
            std::fill_n(samples.Row(y), samples.width, static_cast<Sample>(nValue));
        });
    });
}

}  // namespace pixora
