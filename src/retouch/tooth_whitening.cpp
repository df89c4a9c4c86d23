/*
 * Turns one amount and one threshold into the numbers for the strip function WhitenTeeth and runs
 * it over the picture. The same mask drives both steps: saturation changes by half the amount with
 * the opposite sign, brightness by the amount itself. The included kernels are built once for each
 * instruction set up to AVX2.
 */
#include "retouch/tooth_whitening.h"

#include <immintrin.h>

#include <cmath>
#include <cstring>

#include "effects/tone/shift_curves.h"
#include "pixel/colour_strip.h"
#include "pixel/hsv_strip.h"
#include "platform/vectors.h"
#include "strategies/mapping_rules.h"
#include "tasks/local_edit_task.h"

namespace pixora {
namespace {

struct Whitening {
    MaskAmounts saturation, brightness;
    const ShiftCurves& curves;
    bool bBrightens;  // a negative amount darkens all that the mask covers
    double dThreshold;
    double dRamp;  // the luminances over which the effect fades in, and out; none unless above 0
};

}  // namespace
}  // namespace pixora

#define PIXORA_UP_TO_AVX2
#define PIXORA_INL "effects/light/saturation_mask.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/mapping_strip.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/hue_keeping.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/tone/shift_curves.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "retouch/tooth_whitening.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CMaskWhitenToothAdjuster::AdjustMaskWhitenTooth(const PixelBuffer& input, const PixelBuffer& output,
                                                        std::span<const MaskView> masks,
                                                        const CMaskToothSetting& setting) const {
    // Both checks come before any pixel is written, and masks[0] below relies on the first.
    CHECK_HR(CheckMasks(masks, 1, input));
    CHECK_HR(NeedsWorkingSpace(input));
    const int32_t nAmount = setting.nAmount;
    // The share is 0.2 up to an amount of 75, then shrinks to 0 at 100: an amount of 90 gives 0.2
    // * 10 / 25 = 0.08. Strong whitening thus has a hard start at the threshold.
    const double dRampShare = 0.2 * std::clamp((100 - nAmount) / 25.0, 0.0, 1.0);
    // An amount of 51 asks for -25.5 percent saturation, which lround takes away from zero to -26.
    // An amount of 0 leaves saturation alone and brightens by 20. With threshold 20000 and share
    // 0.2 the ramp is 0.2 * 45535 = 9107 luminances long.
    const Whitening how{
        .saturation = {masks[0], static_cast<int32_t>(std::lround(-0.5 * nAmount)), ShareRounding::Down},
        .brightness = {masks[0], (nAmount ? nAmount : 20) * ShiftCurves::kUnit, ShareRounding::TowardsZero},
        .curves = ShiftCurves::Brightness(),
        .bBrightens = nAmount >= 0,
        .dThreshold = static_cast<double>(setting.nThreshold),
        .dRamp = dRampShare * (65535 - setting.nThreshold),
    };
    return ChangeStrips<INSTRUCTION_SETS(WhitenTeeth)>(input, output, how);
}

namespace {

struct CSetWhitenToothMask final : LocalEditTask<CMaskWhitenToothAdjuster, CMaskToothSetting,
                                                 &CMaskWhitenToothAdjuster::AdjustMaskWhitenTooth> {};

}  // namespace

TaskRows ToothWhiteningTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetWhitenToothMask>(TASK_TOOTH_WHITENING, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
