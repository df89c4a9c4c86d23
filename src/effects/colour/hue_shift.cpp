/*
 * Offers the hue shift as a task: the one row of HueShiftTasks leads to Process, which hands the
 * pictures and the setting of a call to ApplyHueShift, and from there only fHueShift goes on to
 * ChangeStrips.
 */
#include "effects/colour/hue_shift.h"

#include <cmath>

#include "pixel/hsv_strip.h"
#include "tasks/effect_task.h"

#define PIXORA_INL "effects/colour/hue_shift.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CHueShiftControl::ApplyHueShift(const PixelBuffer& in, const PixelBuffer& out,
                                        const CHueShiftSetting& setting) const {
    return ChangeStrips<INSTRUCTION_SETS(TurnHues)>(in, out, setting.fHueShift);
}

namespace {

struct CSetHueShift final : EffectTask<CHueShiftControl, CHueShiftSetting> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyHueShift(call.in, call.out, call.setting);
    }
};

}  // namespace

TaskRows HueShiftTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetHueShift>(TASK_HUE_SHIFT, EFFECT_VERSION_8)};
    return kRows;
}

}  // namespace pixora
