/*
 * Makes a picture grey in two stages. GenerateEffectData turns the eight band levels into
 * brightness curves, and ApplyBWMapping then runs those curves over the strips, with or without a
 * mask. The first must have filled the data before the second reads it. When no level is set the
 * curves are left alone and only bLevels says so.
 */
#include "effects/colour/black_white.h"

#include <algorithm>

#include "effects/colour/black_white_task.h"
#include "pixel/hsv_strip.h"
#include "runtime/check.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

struct Mapping {
    // Held by reference, so the effect data has to outlive the mapping.
    const CBWData& data;
    bool b8Bits;
    const HueBandTables& tables = HueBandTables::Get();
};

// Levels beyond -100..100 apply too, and strong ones clip.
CurvePivots PivotsOf(int32_t nLevel) {
    // Level 40 gives v = 0.4, which lifts the pivot at 6554 to 13107.5 and the one at 26214 to
    // 34078.7. Level -100 lowers 19661 to 3277.25 and 45875 to 19661. The end points stay fixed,
    // so black and white keep their places.
    const double v = nLevel / 100.0;
    if (nLevel == 0) return {};
    if (nLevel > 0)
        return {{0, 0}, {6554, 16383.75 * v + 6554}, {26214, 19660.5 * v + 26214.5}, {65535, 65535}};
    return {{0, 0}, {19661, 16383.75 * v + 19661}, {45875, 26214 * v + 45875}, {65535, 65535}};
}

}  // namespace
}  // namespace pixora

// These includes need Mapping above them, and the two ApplyBWMapping overloads below need the
// strip functions they bring.
#define PIXORA_INL "effects/colour/hue_bands.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/grey.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/black_white.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CBWControl::GenerateEffectData(const CBWSetting& setting, CBWData& data) const {
    DbgLog("[CHSVColorControl] GenerateEffectData start");
    data.bLevels = ReachOf(setting.nLevels) != 0;
    // The first argument, the curve set, is ignored because CBWData has just one.
    const auto pivotsOf = [&](int32_t, int32_t nBand) { return PivotsOf(setting.nLevels[nBand]); };
    if (data.bLevels) CHECK_HR(data.curves.Update(pivotsOf));
    DbgLog("[CHSVColorControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CBWControl::ApplyBWMapping(const PixelBuffer& in, const PixelBuffer& out, const CBWData& data) const {
    return ChangeStrips<INSTRUCTION_SETS(MakeGrey)>(in, out, Mapping{data, in.nChannelBoundary == 255});
}

HRESULT CBWControl::ApplyBWMapping(const PixelBuffer& in, const PixelBuffer& out, const CBWData& data,
                                   const MaskView& mask) const {
    CHECK_HR(CheckMask(mask, in));
    return ChangeStrips<INSTRUCTION_SETS(MakeGreyInMask)>(in, out, Mapping{data, in.nChannelBoundary == 255},
                                                          mask);
}

namespace {

struct CSetBlackWhiteMask final : MaskedEffectTask<CBWControl, CMaskBWSetting, CBWData> {
    HRESULT Process(const Call& call) const override {
        // Only the first mask is used, and front() on an empty list would be undefined.
        if (call.taskData.masks.empty()) return E_INVALIDARG;
        return engine().ApplyBWMapping(call.in, call.out, *call.data, call.taskData.masks.front());
    }
};

}  // namespace

TaskRows BlackWhiteTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetBlackWhite>(TASK_BLACK_WHITE, EFFECT_VERSION_3),
        MakeTaskRow<CSetBlackWhiteMask>(TASK_BLACK_WHITE_MASK, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
