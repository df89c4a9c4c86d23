/*
 * Applies clarity through masks, in place, to one block of a picture. It finds the boxes that need
 * work, blurs the surroundings of each into a buffer of its own, and changes the box strip by
 * strip. The blur is thus paid for only where boxes were found.
 */
#include "effects/light/clarity_mask.h"

#include "effects/light/clarity_weights.h"
#include "pixel/colour_strip.h"
#include "tasks/local_edit_task.h"

#define PIXORA_INL "effects/light/clarity_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CMaskClarityAdjuster::AdjustMaskClarity_Fast(const BlockWithMargin& block,
                                                     std::span<const MaskView> masks,
                                                     const CMaskClaritySettingArray& setting) const {
    const PixelBuffer& pixels = block.pixels;
    CHECK_HR(CheckMasks(masks, setting.vecMaskSetting.size(), pixels));
    const MaskAmounts amounts(masks, setting.vecMaskSetting, &ClaritySetting::nClarity,
                              ShareRounding::AwayFromZero);
    const ClarityWeights weights(pixels);
    // The same whole-picture size goes into GetBlur below, so the margin around a box equals the
    // radius of its blur.
    const int32_t nMargin = GetNeighborSize(block.nImgWidth, block.nImgHeight, setting);
    std::vector<BlurBox> boxes;
    CHECK_HR(FindBlurBoxes(amounts.Masks(), block, nMargin, boxes));
    for (const BlurBox& part : boxes) {
        OwnedPixelBuffer blur;
        CHECK_HR(CreateScratchBuffer(part.around.Width(), part.around.Height(), 4, blur));
        // The blur must be finished before ChangeStrips, which overwrites the box that was just
        // read.
        CHECK_HR(GetBlur(pixels.Sub(part.around), block.nImgWidth, block.nImgHeight, blur));
        const PixelBuffer box = pixels.Sub(part.box);
        // The box is source and destination at once. Amounts are cut by its place in the block,
        // but the blur starts at the corner of part.around and needs the box relative to that.
        CHECK_HR(ChangeStrips<INSTRUCTION_SETS(PushFromBlurThroughMasks)>(
            box, box, amounts.Sub(part.box), blur.Sub(part.BoxInAround()), weights, pixels.nChannelBoundary));
    }
    return S_OK;
}

namespace {

struct CSetClarityMask final : LocalBlurTask<CMaskClarityAdjuster, CMaskClaritySettingArray,
                                             &CMaskClarityAdjuster::AdjustMaskClarity_Fast> {};

}  // namespace

TaskRows ClarityMaskTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetClarityMask>(TASK_CLARITY_MASK, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
