#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// Filters: 1 Wiener, 2 wavelet, 3 patch similarity, 4 the denoise library; others as 2. The same setting
// serves the preparation of the library.
struct CNoiseSetting final : Setting<CNoiseSetting, CSimpleEffectSetting, &TrTaskInfo::noiseSetting, 50,
                                     TASK_NOISE, TASK_NOISE_INFO> {
    static constexpr bool kVersionCounts = true;
    static constexpr bool kHasVideoMode = true;

    int32_t nLAmount = 0;      // luminance, 0..100
    int32_t nLHostValue1 = 0;  // kept for the host, as the other host values
    int32_t nLDetail = 0;      // 0..100
    int32_t nLHostValue2 = 0;
    int32_t nLThird = 0;  // 0..100
    int32_t nLFilterType = 4;
    int32_t nCAmount = 0;  // colour, 0..100
    int32_t nCHostValue1 = 0;
    int32_t nCDetail = 0;  // 0..100
    int32_t nCHostValue2 = 0;
    int32_t nCFilterType = 4;
    float resize_ratio = 1.0f;  // scale of the buffer
    int32_t raw_iso_speed = 0;  // ISO speed of a raw picture, 0 if unknown
    int32_t nV5Extra = 0;       // for the version 5 objects of the library

    static auto Parameters(auto& r) {
        return std::tie(r.nLAmount, r.nLHostValue1, r.nLDetail, r.nLHostValue2, r.nLThird, r.nLFilterType,
                        r.nCAmount, r.nCHostValue1, r.nCDetail, r.nCHostValue2, r.nCFilterType,
                        r.resize_ratio, r.raw_iso_speed);
    }
};

// The same for each mask.
struct CMaskNoiseSettingArray final : MaskedSetting<CMaskNoiseSettingArray, &TrTaskInfo::noiseMaskSetting, 41,
                                                    TASK_NOISE_MASK, CNoiseSetting> {
    static constexpr bool kVersionCounts = true;
    static constexpr bool kHasVideoMode = true;
    static constexpr bool kOwnsEntries = true;

    // Each mask is denoised by its own setting, which says in which version and mode.
    void ReadRecord(const Record& record) {
        MaskedSetting::ReadRecord(record);
        for (CNoiseSetting& setting : vecMaskSetting) {
            setting.eEffectVersion = eEffectVersion;
            setting.eProcessMode = eProcessMode;
        }
        eProcessMode = PROCESS_NORMAL;
    }

    // Masks are denoised by the library whatever the filters say, and the scale is the engine's.
    bool HasSameParameters(const CMaskNoiseSettingArray& other) const {
        return HasSameEntries(other, [](const CNoiseSetting& a, CNoiseSetting b) {
            b.nLFilterType = a.nLFilterType;
            b.nCFilterType = a.nCFilterType;
            b.resize_ratio = a.resize_ratio;
            return a.HasSameParameters(b);
        });
    }
};

}  // namespace pixora
