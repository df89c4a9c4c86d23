#pragma once

#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// A property of the denoise library, whose meaning only the library knows.
struct CVelmorProertySetting final : Setting<CVelmorProertySetting, CBaseEffectSetting,
                                             &TrTaskInfo::velmorPropertySetting, TASK_VELMOR_PROPERTY> {
    uint64_t nProperty = 0;

    static auto Parameters(auto& r) { return std::tie(r.nProperty); }
};

// The front steps that tell the Velmor module about a film. They run in video mode only.
TaskRows VelmorTasks();

}  // namespace pixora
