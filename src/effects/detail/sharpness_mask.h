#pragma once

#include "tasks/masked_setting.h"
#include "tasks/masked_strips.h"
#include "tasks/task_table.h"

namespace pixora {

// Sharpens or softens the lightness, -100..100 for each mask. All masks share the radius of the first.
struct CMaskSharpnessSettingArray final
    : MaskedSetting<CMaskSharpnessSettingArray, &TrTaskInfo::sharpnessMaskSetting, TASK_SHARPNESS_MASK> {
    static auto Parameters(auto& r) { return std::tie(r.nAmount, r.fRadius); }

    void ScaleBy(const Scale& scale) override;
    bool IsNoEffect() const override {
        return AmountsHaveNoEffect(vecMaskSetting, 100, &SharpnessMaskEntry::nAmount);
    }
};

// An unsharp mask on the lightness. All pixels go there and back, also those outside the masks.
class CMaskSharpnessAdjuster final : public CBaseEffect {
public:
    static int32_t GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight,
                                   const CMaskSharpnessSettingArray& setting);

    // E_INVALIDARG for a first radius that does not round to 1..15.
    HRESULT ApplyMaskSharpness(const BlockWithMargin& block, std::span<const MaskView> masks,
                               const CMaskSharpnessSettingArray& setting) const;
};

TaskRows SharpnessMaskTasks();

}  // namespace pixora
