/*
 * Changes brightness and contrast under several masks in one pass over the picture. AdjustMaskTone
 * checks that masks and entries fit together and then chooses by colour space. For sRGB it builds
 * one table for each slider that is not zero, and AddCurves sums their changes; otherwise
 * ShiftTones gets the amounts of all masks along with shared curves. The two structs stand ahead
 * of the .inl files because the kernels are handed them.
 */
#include "effects/tone/tone_mask.h"

#include <immintrin.h>

#include <cstring>
#include <optional>

#include "effects/tone/shift_curves.h"
#include "effects/tone/tone_adjusters.h"
#include "pixel/colour_strip.h"
#include "platform/vectors.h"
#include "strategies/mapping_rules.h"
#include "tasks/local_edit_task.h"

namespace pixora {
namespace {

// One slider over all masks. The curves are held by reference and must outlive the strips that use
// them.
struct ShiftedSlider {
    const ShiftCurves& curves;
    MaskAmounts shifts;
};

// One slider of one mask in 8-bit sRGB. A negative amount takes away what the positive one would add.
struct MaskedCurve {
    MaskView mask;
    MaskShare share;
    int32_t nSign;
    std::vector<uint32_t> table;
};

}  // namespace
}  // namespace pixora

#define PIXORA_UP_TO_AVX2
#define PIXORA_INL "strategies/mapping_strip.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/hue_keeping.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/tone/shift_curves.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/tone/tone_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

template <class Adjuster>
HRESULT AddCurve(HRESULT (Adjuster::*set)(double), int32_t nAmount, const MaskView& mask, int32_t nBoundary,
                 std::vector<MaskedCurve>& curves) {
    // A slider at zero adds no table, so it costs nothing per pixel.
    if (nAmount == 0) return S_OK;
    Adjuster adjuster;
    // The range comes before the amount, so that the curve is made for the picture's own largest
    // value.
    CHECK_HR(adjuster.SetBoundary(nBoundary));
    // The table is built from the size of the amount alone: 30 and -30 share the same values and
    // differ only in nSign.
    CHECK_HR((adjuster.*set)(std::fabs(nAmount)));
    const auto table = adjuster.Table();
    // The table is copied because the adjuster ends with this function.
    curves.push_back({mask, MaskShare(mask), nAmount > 0 ? 1 : -1, {table.begin(), table.end()}});
    return S_OK;
}

HRESULT AdjustInSRGB(const PixelBuffer& input, const PixelBuffer& output, std::span<const MaskView> masks,
                     const std::vector<CToneSetting>& entries) {
    const int32_t nBoundary = input.nChannelBoundary;
    std::vector<MaskedCurve> curves;
    // Mask i belongs to entry i. CheckMasks has been given both counts before this function is
    // called.
    for (size_t i = 0; i < masks.size(); ++i) {
        CHECK_HR(AddCurve(&CBrightnessAdjuster::SetBrightness, entries[i].nBrightness, masks[i], nBoundary,
                          curves));
        CHECK_HR(
            AddCurve(&CContrastAdjuster::SetContrast, entries[i].nContrast, masks[i], nBoundary, curves));
    }
    return ChangeStrips<INSTRUCTION_SETS(AddCurves)>(input, output, curves, nBoundary);
}

struct CSetToneMask final
    : LocalEditTask<CMaskToneAdjuster, CMaskToneSettingArray, &CMaskToneAdjuster::AdjustMaskTone> {};

}  // namespace

HRESULT CMaskToneAdjuster::AdjustMaskTone(const PixelBuffer& input, const PixelBuffer& output,
                                          std::span<const MaskView> masks,
                                          const CMaskToneSettingArray& setting) const {
    const std::vector<CToneSetting>& entries = setting.vecMaskSetting;
    CHECK_HR(CheckMasks(masks, entries.size(), input));
    // sRGB pictures have to branch off before the next check, which asks for the working space.
    if (input.eColorSpace == SRGB_SPACE) return AdjustInSRGB(input, output, masks, entries);
    CHECK_HR(NeedsWorkingSpace(input));
    const auto slider = [&](const ShiftCurves& curves, int32_t CToneSetting::* amount) {
        // Amounts are scaled up by kUnit before the masks weigh them, which keeps fractions of a
        // step. Rounding towards zero treats both signs alike: 3.5 becomes 3 and -3.5 becomes -3.
        const auto shift = [&](const CToneSetting& entry) { return entry.*amount * ShiftCurves::kUnit; };
        return ShiftedSlider{curves, {masks, entries, shift, ShareRounding::TowardsZero}};
    };
    return ChangeStrips<INSTRUCTION_SETS(ShiftTones)>(
        input, output, slider(ShiftCurves::Brightness(), &CToneSetting::nBrightness),
        slider(ShiftCurves::Contrast(), &CToneSetting::nContrast));
}

TaskRows ToneMaskTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetToneMask>(TASK_TONE_MASK, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
