#pragma once

#include "tasks/info_setting.h"

namespace pixora {

// The six values of the HDR library.
struct CHDRSetting final : Setting<CHDRSetting, CBaseEffectSetting, &TrTaskInfo::hdrSetting, 13, TASK_HDR> {
    static constexpr bool kHasVideoMode = true;

    int32_t nHdrParam1 = 0;   // 0..100
    int32_t nHdrParam2 = 1;   // 1..50
    int32_t nHdrParam3 = 0;   // -100..100
    float fHdrParam4 = 1.0f;  // 0..5
    int32_t nHdrParam5 = 1;   // 1..50
    int32_t nHdrParam6 = 0;   // -100..100

    static auto Parameters(auto& r) {
        return std::tie(r.nHdrParam1, r.nHdrParam2, r.nHdrParam3, r.fHdrParam4, r.nHdrParam5, r.nHdrParam6);
    }

    bool IsNoEffect() const override {
        const bool bValid = IsWithin(nHdrParam1, 0, 100) && IsWithin(nHdrParam2, 1, 50) &&
                            IsWithin(nHdrParam3, -100, 100) && IsWithin(fHdrParam4, 0.0f, 5.0f) &&
                            IsWithin(nHdrParam5, 1, 50) && IsWithin(nHdrParam6, -100, 100);
        return !bValid || (nHdrParam1 == 0 && fHdrParam4 == 1.0f);
    }
};

// A snapshot of the whole picture, which the HDR library analyses.
struct CHDRInfoSetting final : PictureInfoSetting<CHDRInfoSetting, 14, TASK_HDR_INFO> {};

}  // namespace pixora
