#pragma once

#include "effects/light/clarity.h"
#include "tasks/masked_setting.h"
#include "tasks/masked_strips.h"
#include "tasks/task_table.h"

namespace pixora {

// Local contrast, -100..100 for each mask. Where masks overlap, their shares add up.
struct CMaskClaritySettingArray final
    : MaskedSetting<CMaskClaritySettingArray, &TrTaskInfo::clarityMaskSetting, TASK_CLARITY_MASK> {
    static auto Parameters(auto& r) { return std::tie(r.nClarity); }

    bool IsNoEffect() const override {
        return AmountsHaveNoEffect(vecMaskSetting, 100, &ClaritySetting::nClarity);
    }
};

// Clarity with the blur and the weights of the whole picture's, but in integers.
class CMaskClarityAdjuster final : public CClarityAdjuster {
public:
    static int32_t GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight, const CMaskClaritySettingArray&) {
        return CClarityAdjuster::GetNeighborSize(nImgWidth, nImgHeight);
    }

    HRESULT AdjustMaskClarity_Fast(const BlockWithMargin& block, std::span<const MaskView> masks,
                                   const CMaskClaritySettingArray& setting) const;
};

TaskRows ClarityMaskTasks();

}  // namespace pixora
