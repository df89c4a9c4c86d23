#include "tasks/base_setting.h"

namespace pixora {

HRESULT CBaseMaskSettingArray::GetMaskList(std::vector<pairMaskID>& masks) const {
    if (vecMaskType.size() != vecMaskID.size()) return E_FAIL;
    bool bWarpListed = false;
    for (size_t i = 0; i < vecMaskType.size(); ++i) {
        if (vecMaskType[i] != MASK_TYPE_WARP) {
            masks.emplace_back(vecMaskType[i], vecMaskID[i]);
        } else if (!bWarpListed) {
            masks.emplace_back(MASK_TYPE_WARP, 0);
            bWarpListed = true;
        }
    }
    return S_OK;
}

}  // namespace pixora
