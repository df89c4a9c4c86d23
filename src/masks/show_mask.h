#pragma once

#include <algorithm>
#include <array>

#include "tasks/mask_view.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Lays a colour over the picture where a mask is.
struct CShowMaskSetting final
    : Setting<CShowMaskSetting, CBaseMaskSettingArray, &TrTaskInfo::showMaskSetting, TASK_SHOW_MASK> {
    MaskColor color;

    static auto Parameters(auto& r) {
        return std::tie(r.color.nMaskColorR, r.color.nMaskColorG, r.color.nMaskColorB,
                        r.color.nMaskColorBoundary, r.color.eMaskColorSpace);
    }

    // Warp masks are shown together, in the newest colour. Any other mask is shown alone.
    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* newer = SameTask(other);
        if (!newer || !HasOnlyWarps() || !newer->HasOnlyWarps()) return E_INVALIDARG;
        if (newer->vecMasks.empty()) return S_OK;
        AppendNew(vecMasks, newer->vecMasks);
        color = newer->color;
        return S_OK;
    }

private:
    bool HasOnlyWarps() const {
        return std::ranges::all_of(vecMasks,
                                   [](const MaskRef& mask) { return mask.nMaskType == MASK_TYPE_WARP; });
    }
};

// Blends each pixel towards a colour: under a full mask half of the way, under a full gradient 70 percent.
class CMaskEffectAdjustment final : public CBaseEffect {
public:
    // The colour is in the working space.
    HRESULT ShowMask(const PixelBuffer& input, const PixelBuffer& output, const MaskView& mask,
                     const std::array<uint16_t, 3>& RGB, int32_t eMaskType) const;
};

TaskRows ShowMaskTasks();

}  // namespace pixora
