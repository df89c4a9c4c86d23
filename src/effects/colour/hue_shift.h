/*
 * Declares the hue shift's setting, with fHueShift as its one parameter, the engine that applies
 * it and the rows that register its task.
 */
#pragma once

#include "pixel/pixel_buffer.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Turns all hues.
struct CHueShiftSetting final
    : RecordSetting<CHueShiftSetting, CBaseEffectSetting, &TrTaskInfo::hueShiftSetting, TASK_HUE_SHIFT> {
    static auto Parameters(auto& r) { return std::tie(r.fHueShift); }

    // Compared exactly, so a whole turn such as 2 still counts as an effect.
    bool IsNoEffect() const override { return fHueShift == 0.0f; }
};

class CHueShiftControl final : public CBaseEffect {
public:
    HRESULT ApplyHueShift(const PixelBuffer& in, const PixelBuffer& out,
                          const CHueShiftSetting& setting) const;
};

TaskRows HueShiftTasks();

}  // namespace pixora
