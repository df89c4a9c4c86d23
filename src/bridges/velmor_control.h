#pragma once

#include "tasks/setting.h"

namespace pixora {

// A property of the denoise library, whose meaning only the library knows.
struct CVelmorProertySetting final : Setting<CVelmorProertySetting, CBaseEffectSetting,
                                             &TrTaskInfo::velmorPropertySetting, 67, TASK_VELMOR_PROPERTY> {
    uint64_t nProperty = 0;

    static auto Parameters(auto& r) { return std::tie(r.nProperty); }
};

}  // namespace pixora
