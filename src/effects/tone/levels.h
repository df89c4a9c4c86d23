#pragma once

#include <algorithm>

#include "tasks/setting.h"

namespace pixora {

inline constexpr int32_t kMaxLevelPivots = 5;

// A curve for each channel through pairs of input and output levels.
struct CToneLevelSetting final
    : Setting<CToneLevelSetting, CBaseEffectSetting, &TrTaskInfo::levelSetting, 4, TASK_LEVEL> {
    int32_t nCount = 0;       // pairs in use, 0..5, the same for all channels
    LevelPivots channels[3];  // red, green, blue; 0..255

    static auto Parameters(auto& r) {
        return std::tie(r.nCount, r.channels[0].nInput, r.channels[0].nOutput, r.channels[1].nInput,
                        r.channels[1].nOutput, r.channels[2].nInput, r.channels[2].nOutput);
    }

    void ReadRecord(const Record& record) {
        Setting::ReadRecord(record);
        nCount = std::clamp(nCount, 0, kMaxLevelPivots);
    }
};

// One such curve for all channels together.
struct CToneLevelRGBSetting final
    : Setting<CToneLevelRGBSetting, CBaseEffectSetting, &TrTaskInfo::levelRGBSetting, 5, TASK_LEVEL_RGB> {
    int32_t nCount = 0;  // pairs in use, 0..5
    LevelPivots pivots;

    static auto Parameters(auto& r) { return std::tie(r.nCount, r.pivots.nInput, r.pivots.nOutput); }

    void ReadRecord(const Record& record) {
        Setting::ReadRecord(record);
        nCount = std::clamp(nCount, 0, kMaxLevelPivots);
    }
};

}  // namespace pixora
