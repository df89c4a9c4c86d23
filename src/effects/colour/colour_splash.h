#pragma once

#include "pixel/pixel_buffer.h"
#include "strategies/mask_plane.h"
#include "tasks/mask_view.h"
#include "tasks/setting.h"
#include "tasks/stretched_mask.h"
#include "tasks/task_table.h"

namespace pixora {

// Keeps the colours near a picked one and turns all others grey.
struct SplashValues {
    float fTolerance = 0.0f;
    int32_t nDropperColor[4] = {0, 0, 0, 65535};    // red, green, blue; the fourth is kept for the host
    ColorSpace eDropperColorSpace = ROMMRGB_SPACE;  // SRGB_SPACE (0..255) or ROMMRGB_SPACE (0..65535)
    uint8_t bEnable = 0;
    float fHueShift = 0.0f;  // turns the kept colours, -1..1 half turns
};

template <class Self, class Base, auto kRecord, TaskID kTask>
struct DropperSetting : Setting<Self, Base, kRecord, kTask>, SplashValues {
    static auto Dropper(auto& r) {
        return std::tie(r.fTolerance, r.nDropperColor, r.eDropperColorSpace, r.bEnable);
    }
    static auto Parameters(auto& r) { return std::tuple_cat(Dropper(r), std::tie(r.fHueShift)); }

    bool IsNoEffect() const override { return !bEnable; }

    void WriteRecord(ColorSplashSetting& record) const {
        record = {};
        DropperSetting::Setting::WriteRecord(record);
    }
};

struct CColorsplashSetting final : DropperSetting<CColorsplashSetting, CBaseEffectSetting,
                                                  &TrTaskInfo::colorSplashSetting, TASK_COLOR_SPLASH> {
    MaskRef mask;  // only the information task reads it; here it is kept for the host

    static auto Parameters(auto& r) {
        return std::tuple_cat(DropperSetting::Parameters(r), std::tie(r.mask.nMaskType, r.mask.nMaskID));
    }
};

// The same inside one mask.
struct CMaskColorsplashSetting final
    : DropperSetting<CMaskColorsplashSetting, CBaseMaskSettingArray, &TrTaskInfo::colorSplashMaskSetting,
                     TASK_COLOR_SPLASH_MASK> {};

// Finds the picked colour in the whole picture before the blocks render.
template <class Self, auto kRecord, TaskID kTask>
struct DropperInfoSetting : DropperSetting<Self, CBaseMaskSettingArray, kRecord, kTask> {
    static constexpr bool kInfoTask = true;
    static constexpr bool kVersionCounts = true;

    std::optional<bool> HasInverseBrush() const override { return false; }
    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_INVALIDARG; }

    // What is found does not depend on the hue shift.
    bool HasSameParameters(const Self& other) const {
        return detail::SameParameters(Self::Dropper(*this), Self::Dropper(other));
    }
};

struct CColorsplashInfoSetting final
    : DropperInfoSetting<CColorsplashInfoSetting, &TrTaskInfo::colorSplashSetting, TASK_COLOR_SPLASH_INFO> {};

struct CMaskColorsplashInfoSetting final
    : DropperInfoSetting<CMaskColorsplashInfoSetting, &TrTaskInfo::colorSplashMaskSetting,
                         TASK_COLOR_SPLASH_MASK_INFO> {};

class CColorsplashControl final : public CBaseEffect {
public:
    // Writes a mask of the picture's size: 0 where hue and saturation lie near those of the picked
    // colour, elsewhere 255. E_INVALIDARG for a colour of another space than SRGB_SPACE and ROMMRGB_SPACE.
    HRESULT GenerateDropperMask(const PixelBuffer& in, MaskPlane mask, const SplashValues& values) const;

    // Blends each pixel towards its highest channel as far as the dropper mask says. With a selection, which
    // has the block's size, only where that is above 0.
    HRESULT ApplyColorsplashMapping(const PixelBuffer& in, const PixelBuffer& out, ConstMaskPlane dropperMask,
                                    const SplashValues& values, const BlockPlace& place,
                                    const MaskView* pSelection = nullptr) const;
};

TaskRows ColourSplashTasks();

}  // namespace pixora
