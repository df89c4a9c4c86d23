#pragma once

#include <span>

#include "pixel/pixel_buffer.h"
#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Turns colours near one into another.
struct CColorReplaceSetting final : RecordSetting<CColorReplaceSetting, CSimpleEffectSetting,
                                                  &TrTaskInfo::colorReplaceSetting, TASK_COLOR_REPLACE> {
    static auto Parameters(auto& r) {
        return std::tie(r.nSrcR, r.nSrcG, r.nSrcB, r.nTgtR, r.nTgtG, r.nTgtB, r.fSrcTolerance,
                        r.fTgtTolerance, r.nColorSpace);
    }

    bool IsNoEffect() const override {
        return std::tie(nSrcR, nSrcG, nSrcB, fSrcTolerance) == std::tie(nTgtR, nTgtG, nTgtB, fTgtTolerance);
    }
};

// The same for each mask. Where masks overlap, the last one that matches counts.
struct CMaskColorRepSettingArray final
    : MaskedSetting<CMaskColorRepSettingArray, &TrTaskInfo::colorReplaceMaskSetting, TASK_COLOR_REPLACE_MASK,
                    CColorReplaceSetting> {
    static constexpr bool kOwnsEntries = true;
};

// Gives the pixels that match the hue and saturation of the target, and a brightness that leans towards it.
// E_NOTIMPL for 8-bit samples and for colours of another space than SRGB_SPACE and ROMMRGB_SPACE.
class CColorReplace final : public CBaseEffect {
public:
    HRESULT ApplyColorReplace(const PixelBuffer& in, const CColorReplaceSetting& setting,
                              const PixelBuffer& out) const;
    HRESULT ApplyMaskColorReplace(const PixelBuffer& in, const PixelBuffer& out,
                                  std::span<const MaskView> masks,
                                  std::span<const CColorReplaceSetting> entries) const;
};

TaskRows ColourReplaceTasks();

}  // namespace pixora
