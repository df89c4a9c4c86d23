#pragma once

#include "tasks/masked_strips.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Softens the skin inside a mask and keeps its fine texture.
struct CSkinSmoothSetting final
    : Setting<CSkinSmoothSetting, CBaseMaskSettingArray, &TrTaskInfo::skinSmoothSetting, TASK_SKIN_SMOOTH> {
    int32_t nAmount = 0;  // 0..100 percent
    int32_t nLevel = 0;   // 0..100, larger values smooth coarser structures

    static auto Parameters(auto& r) { return std::tie(r.nAmount, r.nLevel); }

    std::optional<bool> HasInverseBrush() const override { return false; }
    bool IsNoEffect() const override { return !IsWithin(nAmount, 1, 100) || !IsWithin(nLevel, 0, 100); }
};

// Cancels, channel by channel, the detail that lies between a small and a large blur. Pores and shading stay,
// and so does half of each strong edge.
class CMaskSkinSmoothAdjuster final : public CBaseEffect {
public:
    static int32_t GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight, const CSkinSmoothSetting& setting);

    HRESULT SkinSmooth(const BlockWithMargin& block, std::span<const MaskView> masks,
                       const CSkinSmoothSetting& setting) const;
};

TaskRows SkinSmoothingTasks();

}  // namespace pixora
