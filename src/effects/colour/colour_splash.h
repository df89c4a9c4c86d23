#pragma once

#include "tasks/setting.h"

namespace pixora {

// Keeps the colours near a picked one and turns all others grey.
template <class Self, class Base, auto kRecord, int32_t kKind, TaskID kTask>
struct DropperSetting : Setting<Self, Base, kRecord, kKind, kTask> {
    float fTolerance = 0.0f;
    int32_t nDropperColor[4] = {0, 0, 0, 65535};    // red, green, blue; the fourth is kept for the host
    ColorSpace eDropperColorSpace = ROMMRGB_SPACE;  // SRGB_SPACE (0..255) or ROMMRGB_SPACE (0..65535)
    uint8_t bEnable = 0;
    float fHueShift = 0.0f;  // turns the kept colours, -1..1 half turns

    static auto Dropper(auto& r) {
        return std::tie(r.fTolerance, r.nDropperColor, r.eDropperColorSpace, r.bEnable);
    }
    static auto Parameters(auto& r) { return std::tuple_cat(Dropper(r), std::tie(r.fHueShift)); }

    void WriteRecord(ColorSplashSetting& record) const {
        record = {};
        DropperSetting::Setting::WriteRecord(record);
    }
};

struct CColorsplashSetting final : DropperSetting<CColorsplashSetting, CBaseEffectSetting,
                                                  &TrTaskInfo::colorSplashSetting, 36, TASK_COLOR_SPLASH> {};

// The same inside one mask.
struct CMaskColorsplashSetting final
    : DropperSetting<CMaskColorsplashSetting, CBaseMaskSettingArray, &TrTaskInfo::colorSplashMaskSetting, 38,
                     TASK_COLOR_SPLASH_MASK> {};

// Finds the picked colour in the whole picture before the blocks render.
template <class Self, auto kRecord, int32_t kKind, TaskID kTask>
struct DropperInfoSetting : DropperSetting<Self, CBaseMaskSettingArray, kRecord, kKind, kTask> {
    static constexpr bool kVersionCounts = true;

    DropperInfoSetting() { this->bInfoTask = true; }

    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_INVALIDARG; }

    // What is found does not depend on the hue shift.
    bool HasSameParameters(const Self& other) const {
        return detail::SameParameters(Self::Dropper(*this), Self::Dropper(other));
    }
};

struct CColorsplashInfoSetting final
    : DropperInfoSetting<CColorsplashInfoSetting, &TrTaskInfo::colorSplashSetting, 37,
                         TASK_COLOR_SPLASH_INFO> {};

struct CMaskColorsplashInfoSetting final
    : DropperInfoSetting<CMaskColorsplashInfoSetting, &TrTaskInfo::colorSplashMaskSetting, 39,
                         TASK_COLOR_SPLASH_MASK_INFO> {};

// Turns all hues.
struct CHueShiftSetting final
    : Setting<CHueShiftSetting, CBaseEffectSetting, &TrTaskInfo::hueShiftSetting, 57, TASK_HUE_SHIFT> {
    float fHueShift = 0.0f;  // -1..1 half turns

    static auto Parameters(auto& r) { return std::tie(r.fHueShift); }
};

}  // namespace pixora
