// The first half of skin tone: finds the skin in the information image and measures its colour.
#pragma once

#include <array>

#include "strategies/mask_plane.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// All that the skin depends on; the sliders that change its colour are no part of it.
struct CSkinToneInfoSetting final : Setting<CSkinToneInfoSetting, CBaseMaskSettingArray,
                                            &TrTaskInfo::skinToneSetting, TASK_SKIN_TONE_INFO> {
    static constexpr bool kInfoTask = true;
    static constexpr bool kVersionCounts = true;

    uint16_t OriColor[3] = {};
    float fRange = 0.0f;    // 0..100, how far from the dropper's a colour counts as skin
    int32_t nDropperX = 0;  // in the host's coordinates, since all buffers share the analysis
    int32_t nDropperY = 0;

    static auto Parameters(auto& r) { return std::tie(r.OriColor, r.fRange, r.nDropperX, r.nDropperY); }

    // Whatever kind the host names, it is the brush of that identifier that paints on the skin.
    void ReadRecord(const SkinToneSetting& record) {
        Setting::ReadRecord(record);
        vecMasks[0].nMaskType = MASK_TYPE_BRUSH;
    }

    std::optional<bool> HasInverseBrush() const override { return false; }
    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_INVALIDARG; }
};

// One percent of a and of b, in the integers of CLABColorContext.
struct ChromaPercent {
    float fNegative, fPositive;

    [[gnu::always_inline]] float Of(int32_t value) const {
        return value / (value < 0 ? fNegative : fPositive);
    }
};
inline constexpr ChromaPercent kPercentOfA{1223.5f, 951.75f}, kPercentOfB{1129.3f, 1129.86f};

struct LabColour {
    int32_t L = 0, a = 0, b = 0;
};

// From 0 to 100, rounded down.
[[gnu::always_inline]] inline int32_t LightnessPercent(int32_t L) {
    return static_cast<uint32_t>(L) * 100 / 65535;
}

inline constexpr int32_t kSkinBands = 10;  // of lightness, ten percent each

struct CSkinToneInfoData final : CBaseEffectData {
    OwnedMask mask;     // 255 where all is skin
    LabColour dropper;  // the mean around it
    // Of the skin in each band, in percent; 0 without any. They come out 1 too low, which stored edits rely
    // on.
    std::array<float, kSkinBands> meanA{}, meanB{};
};

TaskRows SkinAnalysisTasks();

}  // namespace pixora
