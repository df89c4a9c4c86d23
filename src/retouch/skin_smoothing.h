#pragma once

#include "tasks/setting.h"

namespace pixora {

// Softens the skin inside a mask and keeps its fine texture.
struct CSkinSmoothSetting final : Setting<CSkinSmoothSetting, CBaseMaskSettingArray,
                                          &TrTaskInfo::skinSmoothSetting, 33, TASK_SKIN_SMOOTH> {
    int32_t nAmount = 0;  // 0..100 percent
    int32_t nLevel = 0;   // 0..100, larger values smooth coarser structures

    static auto Parameters(auto& r) { return std::tie(r.nAmount, r.nLevel); }
};

}  // namespace pixora
