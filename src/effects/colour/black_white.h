#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// Turns the picture grey, with a brightness for each hue band.
struct CBWSetting final
    : Setting<CBWSetting, CBaseEffectSetting, &TrTaskInfo::bwSetting, 6, TASK_BLACK_WHITE> {
    int32_t nLevels[8] = {};  // percent, bands as in CHSVSetting; 0 leaves the grey as it is

    static auto Parameters(auto& r) { return std::tie(r.nLevels); }
};

// The same inside one mask.
struct CMaskBWSetting final
    : Setting<CMaskBWSetting, CBaseMaskSettingArray, &TrTaskInfo::bwMaskSetting, 22, TASK_BLACK_WHITE_MASK> {
    CBWSetting values;

    static auto Parameters(auto& r) { return std::tie(r.values.nLevels); }

    void WriteRecord(Record& record) const {
        record.values = {};
        Setting::WriteRecord(record);
    }
};

// Grey with a tint, inside one mask.
struct CTintSetting final
    : Setting<CTintSetting, CBaseMaskSettingArray, &TrTaskInfo::tintSetting, 10, TASK_BW_TINT> {
    uint16_t RGB[3] = {};  // sRGB, 0..255
    double dAmount = 0.0;  // 0..100 percent

    static auto Parameters(auto& r) { return std::tie(r.RGB, r.dAmount); }
};

// Grey with a tint of its own for each mask.
struct CBWTintMaskSettingArray final
    : MaskedSetting<CBWTintMaskSettingArray, &TrTaskInfo::bwTintMaskSetting, 46, TASK_BW_TINT_MASKS> {
    static auto Parameters(auto& r) { return std::tie(r.RGB, r.dAmount); }
};

}  // namespace pixora
