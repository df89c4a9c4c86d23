#pragma once

#include "tasks/setting.h"

namespace pixora {

// Whitens the teeth inside a mask.
struct CMaskToothSetting final
    : Setting<CMaskToothSetting, CBaseMaskSettingArray, &TrTaskInfo::toothSetting, 28, TASK_TOOTH_WHITENING> {
    int32_t nAmount = 0;      // 0..100; 0 stands for 20
    int32_t nThreshold = -1;  // 0..65535, darker pixels stay as they are; negative switches the task off

    static auto Parameters(auto& r) { return std::tie(r.nAmount, r.nThreshold); }
};

}  // namespace pixora
