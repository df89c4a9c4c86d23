/*
 * Blends a colour over the picture in proportion to a mask. The task brings the colour of the
 * setting into the working space and hands it on with its single mask. ShowMask turns the colour
 * into that of the picture, if it is sRGB, and the strength into a share for each mask step, then
 * blends in strips.
 */
#include "masks/show_mask.h"

#include "pixel/change_strips.h"
#include "pixel/working_space.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

// What stays the same for all pixels of one blend. It refers to the mask of the caller, so it may
// not outlive the call.
struct Overlay {
    const MaskView& mask;
    uint16_t red, green, blue;
    float sharePerStep;  // of the colour, for each step of the mask
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "masks/show_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

HRESULT ToWorkingSpace(const MaskColor& color, std::array<uint16_t, 3>& RGB) {
    // A boundary of 255 means 8 bits. With any other the values count as 16 bits in the working
    // space already, and the colour space is not looked at.
    const bool b8Bits = color.nMaskColorBoundary == 255;
    const auto limited = [b8Bits](int32_t nValue) {
        return static_cast<uint16_t>(std::clamp(nValue, 0, b8Bits ? 255 : 65535));
    };
    RGB = {limited(color.nMaskColorR), limited(color.nMaskColorG), limited(color.nMaskColorB)};
    if (!b8Bits) return S_OK;
    if (color.eMaskColorSpace == SRGB_SPACE) {
        SRGB8ToROMMRGB16(RGB[0], RGB[1], RGB[2], 65535, true);
    } else if (color.eMaskColorSpace == ROMMRGB_SPACE) {
        // 257 spreads 8 bits over the full 16: 255 * 257 = 65535, and 0 stays 0.
        for (uint16_t& value : RGB) value *= 257;
    } else {
        return E_INVALIDARG;
    }
    return S_OK;
}

struct CSetShowMask final : MaskedEffectTask<CMaskEffectAdjustment, CShowMaskSetting> {
    HRESULT Process(const Call& call) const override {
        // The setting can hold several warp masks, but the blend takes exactly one mask, and its
        // kind is read from the first entry below.
        if (call.taskData.masks.size() != 1) return E_INVALIDARG;
        const MaskColor& color = call.setting.color;
        DbgLog(" Mask Color - R : %d, G : %d, B : %d\n", color.nMaskColorR, color.nMaskColorG,
               color.nMaskColorB);
        std::array<uint16_t, 3> ProphotoMaskColor;
        CHECK_HR(ToWorkingSpace(color, ProphotoMaskColor));
        return engine().ShowMask(call.in, call.out, call.taskData.masks[0], ProphotoMaskColor,
                                 call.setting.vecMasks[0].nMaskType);
    }
};

}  // namespace

TaskRows ShowMaskTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetShowMask>(TASK_SHOW_MASK, EFFECT_VERSION_3)};
    return kRows;
}

HRESULT CMaskEffectAdjustment::ShowMask(const PixelBuffer& input, const PixelBuffer& output,
                                        const MaskView& mask, const std::array<uint16_t, 3>& RGB,
                                        int32_t eMaskType) const {
    CHECK_PTR(mask.pBuffer);
    CHECK_HR(CheckMask(mask, input));
    const float strongest = eMaskType == MASK_TYPE_GRADIENT ? 0.7f : 0.5f;
    // Dividing by the boundary makes the strength independent of the mask's depth: a full sample
    // of 255 or 4095 gives the same share of 0.5, or 0.7 for a gradient.
    Overlay overlay{mask, RGB[0], RGB[1], RGB[2], strongest / static_cast<float>(mask.nChannelBoundary)};
    if (input.eColorSpace == SRGB_SPACE) {
        // The blend mixes plain sample values, so colour and picture have to be in the same space.
        // Converting the colour once spares converting each pixel.
        CHECK_HR(g_ROMMRGBColorContext.ProPhotoRGBToSRGB(overlay.red, overlay.green, overlay.blue));
    }
    return ChangeStrips<INSTRUCTION_SETS(BlendOverlay)>(input, output, overlay);
}

}  // namespace pixora
