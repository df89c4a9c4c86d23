/*
 * Brightens or darkens a picture under masks and shifts its saturation along with it.
 * AdjustMaskDodgeBurn checks the masks and the colour space, turns each mask and its entry into a
 * slot of two amounts, and lets the strip code apply the slots through the shared shift curves.
 */
#include "effects/tone/dodge_burn.h"

#include <cmath>

#include "effects/tone/shift_curves.h"
#include "pixel/colour_strip.h"
#include "pixel/hsv_strip.h"
#include "runtime/saturate.h"
#include "tasks/local_edit_task.h"

namespace pixora {
namespace {

struct Slot {
    MaskAmounts exposure, saturation;
};

// The curves are only referred to, while the slots belong to one call and follow the order of the
// masks.
struct DodgeBurn {
    const ShiftCurves& exposureCurves = ShiftCurves::DodgeBurnExposure();
    const ShiftCurves& saturationCurves = ShiftCurves::DodgeBurnSaturation();
    std::vector<Slot> slots;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/tone/shift_curves.inl"
#include "runtime/instruction_sets.inl"
// This has to come after DodgeBurn, which the strip code receives from ChangeStrips.
#define PIXORA_INL "effects/tone/dodge_burn.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

MaskAmounts ShiftThrough(const MaskView& mask, double dAmount) {
    // The amount becomes a whole number of units, and one too large for 32 bits ends at the limit
    // of the range.
    return {mask, SaturatingCast<int32_t>(std::round(dAmount * ShiftCurves::kUnit)),
            ShareRounding::TowardsZero};
}

// Left to itself, what gets brighter gets paler.
double SaturationOf(const MaskDodgeBurn& entry) {
    // With a saturation of 0, dodging by 0.6 gives -0.2, and burning by -0.7 gives 0.2.
    return entry.dSaturation != 0 ? entry.dExposure : -entry.dExposure / (entry.nType == DODGE ? 3 : 3.5);
}

struct CSetDodgeBurnMask final : LocalEditTask<CMaskDodgeBurnAdjuster, CMaskDodgeBurnSettingArray,
                                               &CMaskDodgeBurnAdjuster::AdjustMaskDodgeBurn> {};

}  // namespace

HRESULT CMaskDodgeBurnAdjuster::AdjustMaskDodgeBurn(const PixelBuffer& input, const PixelBuffer& output,
                                                    std::span<const MaskView> masks,
                                                    const CMaskDodgeBurnSettingArray& setting) const {
    // The loop below uses the index of a mask for its entry too, so this check of both counts must
    // come first.
    CHECK_HR(CheckMasks(masks, setting.vecMaskSetting.size(), input));
    CHECK_HR(NeedsWorkingSpace(input));
    DodgeBurn how;
    for (size_t i = 0; i < masks.size(); ++i) {
        const MaskDodgeBurn& entry = setting.vecMaskSetting[i];
        how.slots.push_back(
            {ShiftThrough(masks[i], entry.dExposure), ShiftThrough(masks[i], SaturationOf(entry))});
    }
    return ChangeStrips<INSTRUCTION_SETS(DodgeAndBurn)>(input, output, how);
}

TaskRows DodgeBurnTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetDodgeBurnMask>(TASK_DODGE_BURN, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
