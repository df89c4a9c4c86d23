#pragma once

#include "tasks/setting.h"

namespace pixora {

// Local contrast.
struct CClaritySetting final
    : Setting<CClaritySetting, CSimpleEffectSetting, &TrTaskInfo::claritySetting, 52, TASK_CLARITY> {
    int32_t nClarity = 0;  // -100..100

    static auto Parameters(auto& r) { return std::tie(r.nClarity); }
};

}  // namespace pixora
