#pragma once

#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// A property of the denoise library, whose meaning only the library knows.
struct CVelmorProertySetting final : RecordSetting<CVelmorProertySetting, CBaseEffectSetting,
                                                   &TrTaskInfo::velmorPropertySetting, TASK_VELMOR_PROPERTY> {
    static auto Parameters(auto& r) { return std::tie(r.nProperty); }
};

// The front steps that tell the Velmor module about a film. They run in video mode only.
TaskRows VelmorTasks();

}  // namespace pixora
