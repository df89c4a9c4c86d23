#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// Turns colours near one into another.
struct CColorReplaceSetting final : Setting<CColorReplaceSetting, CSimpleEffectSetting,
                                            &TrTaskInfo::colorReplaceSetting, 56, TASK_COLOR_REPLACE> {
    uint16_t nSrcR = 0;
    uint16_t nSrcG = 0;
    uint16_t nSrcB = 0;
    uint16_t nTgtR = 0;
    uint16_t nTgtG = 0;
    uint16_t nTgtB = 0;
    float fSrcTolerance = 0.0f;  // widens the range of colours that are replaced
    float fTgtTolerance = 0.0f;
    int32_t nColorSpace = SRGB_SPACE;  // of both colours: SRGB_SPACE (0..255) or ROMMRGB_SPACE (0..65535)

    static auto Parameters(auto& r) {
        return std::tie(r.nSrcR, r.nSrcG, r.nSrcB, r.nTgtR, r.nTgtG, r.nTgtB, r.fSrcTolerance,
                        r.fTgtTolerance, r.nColorSpace);
    }
};

// The same for each mask. Where masks overlap, the last one that matches counts.
struct CMaskColorRepSettingArray final
    : MaskedSetting<CMaskColorRepSettingArray, &TrTaskInfo::colorReplaceMaskSetting, 43,
                    TASK_COLOR_REPLACE_MASK, CColorReplaceSetting> {
    static constexpr bool kOwnsEntries = true;
};

}  // namespace pixora
