#pragma once

#include <algorithm>
#include <array>

#include "retouch/skin_analysis.h"
#include "tasks/setting.h"
#include "tasks/stretched_mask.h"

namespace pixora {

// Moves the colour of the skin that the analysis has found towards another one.
struct CSkinToneSetting final
    : RecordSetting<CSkinToneSetting, CBaseEffectSetting, &TrTaskInfo::skinToneSetting, TASK_SKIN_TONE> {
    // Only the analysis reads mask and dropper; here they are kept for the host.
    static auto Parameters(auto& r) {
        return std::tie(r.OriColor, r.DstColor, r.fRange, r.fAmount, r.fWarmth, r.fTint, r.fWhiten,
                        r.nShowMask, r.mask.nMaskType, r.mask.nMaskID, r.nDropperX, r.nDropperY);
    }

    bool IsNoEffect() const override { return !nShowMask && (fRange == 0 || fAmount == 0); }

    void ReadRecord(const SkinToneSetting& record) {
        Setting::ReadRecord(record);
        if (std::ranges::equal(OriColor, DstColor)) fAmount = 0.0f;
    }
    void WriteRecord(SkinToneSetting& record) const {
        record = {};
        Setting::WriteRecord(record);
    }
};

struct CSkinToneData final : StretchedMaskData {
    // For each percent of lightness, in the integers of CLABColorContext: where L goes, and how far a and b
    // move.
    std::array<int32_t, 101> targetL{}, moveA{}, moveB{};

    // The weights of the moved colour and of the old one in the result.
    float fMoved = 0.0f, fKept = 1.0f;
};

// Pictures are in the working space.
class CMaskSkinToneAdjuster final : public CBaseEffect {
public:
    // E_FAIL towards black.
    HRESULT GenerateTableInfo(const CSkinToneSetting& setting, const CSkinToneInfoData& skin,
                              CSkinToneData& data) const;

    HRESULT SkinToneLAB(const PixelBuffer& input, const PixelBuffer& output, ConstMaskPlane mask,
                        const BlockPlace& place, const CSkinToneData& data) const;

    // Writes the mask into alpha and leaves the colours.
    HRESULT ShowMask(const PixelBuffer& input, const PixelBuffer& output, ConstMaskPlane mask,
                     const BlockPlace& place) const;
};

TaskRows SkinToneTasks();

}  // namespace pixora
