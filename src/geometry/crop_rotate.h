#pragma once

#include "tasks/setting.h"

namespace pixora {

// Cuts a turned rectangle out of the rendered picture.
struct CCropRotateSetting final
    : Setting<CCropRotateSetting, CBaseCropSetting, &TrTaskInfo::cropRotateSetting, 64, TASK_CROP_ROTATE> {
    static auto Parameters(auto& r) { return Region(r); }
};

}  // namespace pixora
