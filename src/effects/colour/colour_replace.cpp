/*
 * Replaces colours near a source colour by a target colour, over the whole picture or mask by
 * mask. Each setting is first turned into a ReplaceInfo, with both colours in hue, saturation and
 * value and the three distances allowed. The strip functions then test and change the pixels from
 * that alone. Sample depth, masks and colour spaces are checked before a pixel is written.
 */
#include "effects/colour/colour_replace.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "effects/colour/picked_colour.h"
#include "pixel/hsv_strip.h"
#include "runtime/check.h"
#include "runtime/saturate.h"
#include "tasks/masked_strips.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

struct ReplaceInfo {
    PickedColour source, target;
    int32_t nHueThreshold, nSaturationThreshold, nValueThreshold;  // how far from the source a pixel may lie
};

// The paler the source, the less its hue says and the wider the hues that match.
HRESULT GetReplaceInfo(const CColorReplaceSetting& setting, ReplaceInfo& info) {
    const auto source = PickedColour::From(setting.nSrcR, setting.nSrcG, setting.nSrcB, setting.nColorSpace);
    const auto target = PickedColour::From(setting.nTgtR, setting.nTgtG, setting.nTgtB, setting.nColorSpace);
    if (!source || !target) return E_NOTIMPL;
    // Runs from 0.2 for a grey source to 2 for a fully saturated one, and is 1.1 halfway.
    const auto weight = static_cast<float>((2.0 * source->S + 0.2 * (kHsvFull - source->S)) / kHsvFull);
    const auto threshold = [&](int32_t nRange, float fWidening) {
        // A large tolerance could take the product past int32_t, so the cast saturates.
        return SaturatingCast<int32_t>(nRange * setting.fSrcTolerance * fWidening);
    };
    // Each range is the farthest a pixel can lie from the source, so tolerance 1 reaches
    // everything. With tolerance 0.1 a grey source gets a hue threshold of 18000 * 0.1 * 5 = 9000,
    // a fully saturated one 1800. Saturation goes the other way: the fully saturated source gets
    // 32640 * 0.1 * 2 = 6528.
    info = {*source, *target, threshold(kHueCircle / 2, std::max(1 / weight, 1.0f)),
            threshold(std::max(source->S, kHsvFull - source->S), std::max(weight, 1.0f)),
            threshold(std::max(source->V, kHsvFull - source->V), 1.0f)};
    return S_OK;
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/colour/colour_replace.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CColorReplace::ApplyColorReplace(const PixelBuffer& in, const CColorReplaceSetting& setting,
                                         const PixelBuffer& out) const {
    CHECK_HR(Needs16Bits(in));
    ReplaceInfo info;
    CHECK_HR(GetReplaceInfo(setting, info));
    return ChangeStrips<INSTRUCTION_SETS(Replace)>(in, out, info);
}

HRESULT CColorReplace::ApplyMaskColorReplace(const PixelBuffer& in, const PixelBuffer& out,
                                             std::span<const MaskView> masks,
                                             std::span<const CColorReplaceSetting> entries) const {
    CHECK_HR(Needs16Bits(in));
    // Mask i belongs to entry i, so their counts are checked together.
    CHECK_HR(CheckMasks(masks, entries.size(), in));
    std::vector<ReplaceInfo> infos(entries.size());
    // All entries are worked out before the strips start, so one bad colour space fails the call
    // with the output untouched. The order of the infos must stay that of the masks.
    for (size_t i = 0; i < entries.size(); ++i) CHECK_HR(GetReplaceInfo(entries[i], infos[i]));
    return ChangeStrips<INSTRUCTION_SETS(ReplaceInMasks)>(in, out, masks, infos);
}

namespace {

struct CSetColorReplace final : EffectTask<CColorReplace, CColorReplaceSetting> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyColorReplace(call.in, call.setting, call.out);
    }
};

struct CSetColorReplaceMask final : MaskedEffectTask<CColorReplace, CMaskColorRepSettingArray> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyMaskColorReplace(call.in, call.out, call.taskData.masks,
                                              call.setting.vecMaskSetting);
    }
};

}  // namespace

TaskRows ColourReplaceTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetColorReplace>(TASK_COLOR_REPLACE, EFFECT_VERSION_3),
        MakeTaskRow<CSetColorReplaceMask>(TASK_COLOR_REPLACE_MASK, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
