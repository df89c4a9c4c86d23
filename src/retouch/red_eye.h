#pragma once

#include "tasks/setting.h"

namespace pixora {

// Where to look for a red pupil.
struct CRedEyeDetectionSetting final : Setting<CRedEyeDetectionSetting, CBaseCropSetting,
                                               &TrTaskInfo::redEyeDetectionSetting, 65, TASK_DETECT_RED_EYE> {
    static auto Parameters(auto& r) { return Region(r); }
};

// Darkens a red pupil: an ellipse with a soft rim.
struct CRedEyeRecoverySetting final : Setting<CRedEyeRecoverySetting, CSimpleEffectSetting,
                                              &TrTaskInfo::redEyeRecoverySetting, 48, TASK_RED_EYE_RECOVERY> {
    int32_t nCx = 0;
    int32_t nCy = 0;
    int32_t nMajor = 0;  // half axes of the core, horizontal and vertical before the rotation
    int32_t nMinor = 0;
    float fAngle = 0.0f;       // degrees
    double dWorkValue1 = 0.0;  // the detection sets both to 0
    double dWorkValue2 = 0.0;
    int32_t nOutMajor = 0;  // half axes of the rim
    int32_t nOutMinor = 0;
    int32_t nDarkenLevel = 0;  // 0..100
    double dAveLumi = 0.0;
    int32_t nDetectionLevel = 0;  // 100, 80, 70 or 50, by the method that found the pupil

    static auto Parameters(auto& r) {
        return std::tie(r.nCx, r.nCy, r.nMajor, r.nMinor, r.fAngle, r.dWorkValue1, r.dWorkValue2, r.nOutMajor,
                        r.nOutMinor, r.nDarkenLevel, r.dAveLumi, r.nDetectionLevel);
    }
};

}  // namespace pixora
