#pragma once

#include "tasks/setting.h"

namespace pixora {

// Sharpens the lightness. The same setting serves the analysis of the whole picture before it.
struct CSharpenSetting final : Setting<CSharpenSetting, CSimpleEffectSetting, &TrTaskInfo::sharpnessSetting,
                                       49, TASK_SHARPNESS, TASK_SHARPNESS_INFO> {
    int32_t nAmount = 0;       // 0..100 percent
    float fRadius = 0.0f;      // 1..15
    float fInfoRadius = 8.0f;  // 1..15, radius of the analysis
    int32_t nDetail = 0;       // 0..100 percent, edges weaker than this stay as they are
    int32_t nMask = 0;         // 0..100, keeps flat areas from being sharpened
    int32_t nOutputMode = 0;   // 0 the sharpened picture; 1..4 views of what the sharpening works with
    int32_t nGrayLevel = 0;    // base grey of the edge views; 0 chooses one

    static auto Parameters(auto& r) {
        return std::tie(r.nAmount, r.fRadius, r.fInfoRadius, r.nDetail, r.nMask, r.nOutputMode, r.nGrayLevel);
    }
};

}  // namespace pixora
