#pragma once

#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Draws the masks that have colour-aware dabs, early in a render: they look at the picture before white
// balance and tone, so those sliders do not move them. Only a render's own copy of the list holds it.
struct CCreateBrushSetting final
    : Setting<CCreateBrushSetting, CBaseMaskSettingArray, nullptr, TASK_CREATE_BRUSH> {};

TaskRows BrushTasks();

}  // namespace pixora
