/*
 * Turns amounts into pixel radii and blurs the masked parts of a block, each in a copy that is
 * then blended back through its mask. BlurUnderMasks takes the entries in order, so a later one
 * reads what an earlier one wrote. GetNeighborSize adds up the same radii for the margin that a
 * block must bring along, so the two have to change together. The tasks at the end only fetch
 * entries, masks and sizes from their call; nothing is kept between calls.
 */
#include "effects/detail/mean_blur.h"

#include "runtime/copy_plane.h"
#include "runtime/rect.h"
#include "runtime/saturate.h"
#include "strategies/box_blur.h"
#include "tasks/mask_blend.h"
#include "tasks/masked_strips.h"
#include "tasks/masked_task.h"

namespace pixora {

int32_t CBlurControl::GetBlurRadius(int32_t nImgWidth, int32_t nImgHeight, double dAmount) {
    // For 6000 by 4000 pixels and an amount of 50 this is 60 * 0.5 + 0.5 = 30.5, so a radius of
    // 30. A negative amount counts as 0.
    const double radius = std::max(nImgWidth, nImgHeight) / 100.0 * (std::max(dAmount, 0.0) / 100.0) + 0.5;
    return FitBoxRadius(SaturatingCast<int32_t>(radius), nImgWidth, nImgHeight);
}

int32_t CBlurControl::GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight,
                                      std::span<const BlurMaskSetting> settings) {
    // The blur runs twice, so an entry reaches two radii far: radii of 30 and 10 need 60 + 20 = 80
    // pixels. The sum has 64 bits, so that many entries cannot overflow it before the cap at the
    // longer side.
    int64_t nMargin = 0;
    for (const BlurMaskSetting& setting : settings)
        nMargin += 2 * GetBlurRadius(nImgWidth, nImgHeight, setting.dAmount);
    return static_cast<int32_t>(std::min<int64_t>(nMargin, std::max(nImgWidth, nImgHeight)));
}

HRESULT CBlurControl::GetBlur(const PixelBuffer& pixelBufferBlur, int32_t nRadius) {
    CHECK_PTR(pixelBufferBlur.pBuffer);
    const int32_t width = pixelBufferBlur.nWidth, height = pixelBufferBlur.nHeight;
    OwnedPixelBuffer tempBlur;
    CHECK_HR(CreateScratchBuffer(width, height, 4, tempBlur));
    const auto blur = [&](const PixelBuffer& from, const PixelBuffer& to) {
        return CFastBlurStrategy().BlurARGB_Horizontal(from.pBuffer, to.pBuffer, width, height, from.nStride,
                                                       to.nStride, nRadius);
    };
    // The second pass reads the scratch buffer and writes back, so the result ends in the caller's
    // buffer.
    CHECK_HR(blur(pixelBufferBlur, tempBlur));
    return blur(tempBlur, pixelBufferBlur);
}

HRESULT CBlurControl::ApplyBlur(const PixelBuffer& picture, const PixelBuffer& blur, const MaskView& mask) {
    CHECK_PTR(picture.pBuffer);
    CHECK_PTR(blur.pBuffer);
    CHECK_PTR(mask.pBuffer);
    return BlendUnderMask(blur, picture, mask, BlendRounding::Nearest);
}

HRESULT CBlurControl::BlurUnderMasks(const PixelBuffer& block, const MVRECT& rectWanted, int32_t nImgWidth,
                                     int32_t nImgHeight, std::span<const BlurMaskSetting> settings,
                                     std::span<const MaskView> masks) {
    CHECK_HR(CheckMasks(masks, settings.size(), block));
    for (size_t i = 0; i < masks.size(); ++i) {
        const int32_t nRadius = GetBlurRadius(nImgWidth, nImgHeight, settings[i].dAmount);
        if (nRadius == 0) continue;
        // Later entries read around the wanted rectangle, so this one must also be right as far
        // out as they reach. With radii of 30 and 10 the first entry covers 20 pixels more on each
        // side, the last one none.
        const int32_t nReadLater = GetNeighborSize(nImgWidth, nImgHeight, settings.subspan(i + 1));
        const MVRECT area = GrowWithin(rectWanted, nReadLater, block.Rect());
        std::vector<BlurBox> boxes;
        CHECK_HR(FindBlurBoxes({&masks[i], 1}, {block, area}, 2 * nRadius, boxes));
        for (const BlurBox& part : boxes) {
            OwnedPixelBuffer blurMask;
            CHECK_HR(CreateScratchBuffer(part.around.Width(), part.around.Height(), 4, blurMask));
            // The blur works on a copy with its surroundings. Only the inner box goes back, since
            // the pixels near the rim of the copy lack neighbours of their own.
            CHECK_HR(CopyPlane<uint16_t>(block.Sub(part.around).View(), blurMask.View()));
            CHECK_HR(GetBlur(blurMask, nRadius));
            CHECK_HR(
                ApplyBlur(block.Sub(part.box), blurMask.Sub(part.BoxInAround()), masks[i].Sub(part.box)));
        }
    }
    return S_OK;
}

namespace {

// The temporary list lives until the end of the calling statement, so callers must pass it
// straight on and not keep a span of it.
std::vector<BlurMaskSetting> EntriesOf(const CMaskBlurSetting& setting) {
    return {{.dAmount = setting.dAmount}};
}
const std::vector<BlurMaskSetting>& EntriesOf(const CMaskBlurSettingArray& setting) {
    return setting.vecMaskSetting;
}

template <class Setting>
struct MeanBlurTask : MaskedEffectTask<CBlurControl, Setting> {
    int32_t OverlapSize(const SourceInfo& source, const Setting& setting) const override {
        return CBlurControl::GetNeighborSize(source.picture.nWidth, source.picture.nHeight,
                                             EntriesOf(setting));
    }

    // Like the margin, the radius follows from the size of the whole picture and not of the block;
    // otherwise neighbouring blocks would blur differently and show a seam.
    HRESULT Process(const typename MeanBlurTask::Call& call) const override {
        const HostRows& picture = call.source.picture;
        return CBlurControl::BlurUnderMasks(call.out, call.source.OutputInInput(), picture.nWidth,
                                            picture.nHeight, EntriesOf(call.setting), call.taskData.masks);
    }
};
struct CSetBlurMask final : MeanBlurTask<CMaskBlurSetting> {};
struct CSetMeanBlurMask final : MeanBlurTask<CMaskBlurSettingArray> {};

}  // namespace

TaskRows MeanBlurTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetBlurMask>(TASK_BLUR_MASK, EFFECT_VERSION_3),
        MakeTaskRow<CSetMeanBlurMask>(TASK_MEAN_BLUR_MASKS, EFFECT_VERSION_7),
    };
    return kRows;
}

}  // namespace pixora
