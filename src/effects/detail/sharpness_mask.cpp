/*
 * Sharpens or softens lightness through masks, in place. ApplyMaskSharpness checks the masks and
 * the radius, finds the boxes that need a blur, blurs the lightness of each with its margin, and
 * only then lets the strips change the wanted pixels. Strips and blurred boxes meet in one
 * coordinate system, which starts at the corner of the wanted pixels.
 */
#include "effects/detail/sharpness_mask.h"

#include "effects/detail/sharpness_planes.h"
#include "runtime/rect.h"
#include "strategies/box_blur.h"
#include "strategies/gaussian_blur.h"
#include "tasks/local_edit_task.h"

namespace pixora {
namespace {

// The blurred lightness under a part of the masks. Places count from the corner of the wanted pixels.
struct BlurredBox {
    // The blur begins at the corner of around, not of box. With around.left = -7, x = 0 reads the
    // eighth column.
    const uint16_t* At(int32_t x, int32_t y) const { return blur.At(x - around.left, y - around.top); }

    MVRECT box, around;
    OwnedPixelBuffer blur;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/detail/sharpness_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// An empty list gives 0. GetNeighborSize accepts that, while ApplyMaskSharpness refuses it before
// it reads the first entry.
int32_t FirstRadius(const CMaskSharpnessSettingArray& setting) {
    return setting.vecMaskSetting.empty() ? 0 : RoundedRadius(setting.vecMaskSetting[0].fRadius);
}

HRESULT GetLumiBlur(const PixelBuffer& pixels, float fRadius, int32_t nRadius, OwnedPixelBuffer& blur) {
    OwnedPixelBuffer luma;
    CHECK_HR(CreateScratchBuffer(pixels.nWidth, pixels.nHeight, 1, luma));
    CHECK_HR(CreateScratchBuffer(pixels.nWidth, pixels.nHeight, 1, blur));
    CHECK_HR(RGBToLumiColorSpace(pixels, luma));
    return GaussianBlur(luma.View(), blur.View(), fRadius, nRadius);
}

struct CSetSharpnessMask final : LocalBlurTask<CMaskSharpnessAdjuster, CMaskSharpnessSettingArray,
                                               &CMaskSharpnessAdjuster::ApplyMaskSharpness> {};

}  // namespace

// Scales every entry, although only the radius of the first is used for the blur.
void CMaskSharpnessSettingArray::ScaleBy(const Scale& scale) {
    for (SharpnessMaskEntry& entry : vecMaskSetting)
        SetScaledRadius(entry.fRadius, entry.fRadius / scale.HostPixels());
}

// The clamp bounds the margin even for a radius that ApplyMaskSharpness refuses. The same function
// sets the radius of the blur there, so margin and blur agree.
int32_t CMaskSharpnessAdjuster::GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight,
                                                const CMaskSharpnessSettingArray& setting) {
    return FitBoxRadius(std::clamp(FirstRadius(setting), 0, kLargestSharpnessRadius), nImgWidth, nImgHeight);
}

HRESULT CMaskSharpnessAdjuster::ApplyMaskSharpness(const BlockWithMargin& block,
                                                   std::span<const MaskView> masks,
                                                   const CMaskSharpnessSettingArray& setting) const {
    CHECK_HR(CheckMasks(masks, setting.vecMaskSetting.size(), block.pixels));
    if (!IsWithin(FirstRadius(setting), 1, kLargestSharpnessRadius)) return E_INVALIDARG;
    const float fRadius = setting.vecMaskSetting[0].fRadius;
    DbgLog("[CSetSharpnessMask] GetSharpnessData Radius: (%f)", fRadius);
    const int32_t nRadius = GetNeighborSize(block.nImgWidth, block.nImgHeight, setting);
    const MaskAmounts amounts(masks, setting.vecMaskSetting, &SharpnessMaskEntry::nAmount,
                              ShareRounding::None);
    std::vector<BlurBox> boxes;
    CHECK_HR(FindBlurBoxes(amounts.Masks(), block, nRadius, boxes));

    // All are blurred first, since the way there and back also moves the pixels in their margins.
    std::vector<BlurredBox> blurred;
    for (const auto& [box, around] : boxes) {
        // The stored rectangles count from the wanted corner, as BlurredBox::At expects, while Sub
        // in the next step needs the block's own coordinates. Mixing the two would shift the blur
        // against the pixels.
        blurred.push_back({RelativeTo(box, block.wanted), RelativeTo(around, block.wanted), {}});
        CHECK_HR(GetLumiBlur(block.pixels.Sub(around), fRadius, nRadius, blurred.back().blur));
    }
    // Source and destination are the same pixels, so no blur may be computed after this point.
    const PixelBuffer wanted = block.pixels.Sub(block.wanted);
    return ChangeStrips<INSTRUCTION_SETS(SharpenThroughMasks)>(wanted, wanted, amounts.Sub(block.wanted),
                                                               blurred, wanted.nChannelBoundary);
}

TaskRows SharpnessMaskTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetSharpnessMask>(TASK_SHARPNESS_MASK, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
