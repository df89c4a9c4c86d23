#pragma once

#include <algorithm>

#include "tasks/setting.h"

namespace pixora {

// Moves the colour of skin toward another one.
template <class Self, class Base, int32_t kKind, TaskID kTask>
struct SkinToneValues : Setting<Self, Base, &TrTaskInfo::skinToneSetting, kKind, kTask> {
    uint16_t OriColor[3] = {};  // colour of the skin: red, green, blue of the working space
    uint16_t DstColor[3] = {};  // wanted colour
    float fRange = 0.0f;        // 0..100, how far from OriColor a colour counts as skin; 0: no skin
    float fAmount = 0.0f;       // percent
    float fWarmth = 0.0f;
    float fTint = 0.0f;
    float fWhiten = 0.0f;

    static auto Values(auto& r) {
        return std::tie(r.OriColor, r.DstColor, r.fRange, r.fAmount, r.fWarmth, r.fTint, r.fWhiten);
    }

    void ReadRecord(const SkinToneSetting& record) {
        SkinToneValues::Setting::ReadRecord(record);
        if (std::equal(OriColor, OriColor + 3, DstColor)) fAmount = 0.0f;
    }
};

// Applies what the analysis below has found.
struct CSkinToneSetting final : SkinToneValues<CSkinToneSetting, CBaseEffectSetting, 34, TASK_SKIN_TONE> {
    int32_t nShowMask = 0;  // shows what counts as skin

    static auto Parameters(auto& r) { return std::tuple_cat(Values(r), std::tie(r.nShowMask)); }

    void WriteRecord(SkinToneSetting& record) const {
        record = {};
        SkinToneValues::WriteRecord(record);
    }
};

// Finds the skin in the whole picture before the blocks render.
struct CSkinToneInfoSetting final
    : SkinToneValues<CSkinToneInfoSetting, CBaseMaskSettingArray, 35, TASK_SKIN_TONE_INFO> {
    static constexpr bool kVersionCounts = true;

    int32_t nDropperX = 0;  // where OriColor was picked, pixels of the whole picture
    int32_t nDropperY = 0;

    CSkinToneInfoSetting() { bInfoTask = true; }

    static auto Parameters(auto& r) { return std::tuple_cat(Values(r), std::tie(r.nDropperX, r.nDropperY)); }

    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_INVALIDARG; }
};

}  // namespace pixora
