/*
 * Changes saturation by percentages that masks weigh pixel by pixel. The effect checks the masks,
 * turns them and their settings into one set of amounts, and runs a strip routine chosen by the
 * colour space of the input. The task at the end ties it to its task number and version.
 */
#include "effects/light/saturation_mask.h"

#include "pixel/hsv_strip.h"
#include "tasks/local_edit_task.h"

#define PIXORA_INL "effects/light/saturation_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CMaskSaturationAdjuster::AdjustMaskSaturation(const PixelBuffer& input, const PixelBuffer& output,
                                                      std::span<const MaskView> masks,
                                                      const CMaskSaturationSettingArray& setting) const {
    // Comes first, since the amounts below pair the masks with the settings.
    CHECK_HR(CheckMasks(masks, setting.vecMaskSetting.size(), input));
    const MaskAmounts amounts(masks, setting.vecMaskSetting, &SaturationSetting::nSaturation,
                              ShareRounding::Down);
    if (input.eColorSpace == SRGB_SPACE)
        return ChangeStrips<INSTRUCTION_SETS(SaturateThroughMasksInSRGB)>(input, output, amounts);
    // sRGB has already returned above, so what is left must pass as the working space.
    CHECK_HR(NeedsWorkingSpace(input));
    return ChangeStrips<INSTRUCTION_SETS(SaturateThroughMasks)>(input, output, amounts);
}

namespace {

struct CSetSaturationMask final : LocalEditTask<CMaskSaturationAdjuster, CMaskSaturationSettingArray,
                                                &CMaskSaturationAdjuster::AdjustMaskSaturation> {};

}  // namespace

TaskRows SaturationMaskTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetSaturationMask>(TASK_SATURATION_MASK, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
