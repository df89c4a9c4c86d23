#include "effects/colour/colour_splash.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "effects/colour/picked_colour.h"
#include "pixel/hsv_run.h"
#include "runtime/check.h"

namespace pixora {
namespace {

constexpr int32_t kGrey = 255;  // the sample of a dropper mask where no colour stays

struct Dropper {
    Dropper(const PickedColour& picked, float fTolerance)
        : fSaturation(picked.S / float{kHsvFull}), fReach(2 * fTolerance), byHue(kHueCircle) {
        const auto angle = [](int32_t hue) { return hue / float{kHueCircle} * 6.2831855f; };
        const float sine = std::sin(angle(picked.H)), cosine = std::cos(angle(picked.H));
        for (int32_t hue = 0; hue < kHueCircle; ++hue) {
            const float dy = sine - std::sin(angle(hue)), dx = cosine - std::cos(angle(hue));
            byHue[hue] = fReach > std::sqrt(dy * dy + dx * dx) ? 0 : kGrey;
        }
    }

    float fSaturation;
    float fReach;                // the longest chord between two hues on the unit circle
    std::vector<uint8_t> byHue;  // the sample of a pixel whose saturation is near enough
};

struct Splash {
    Plane<const uint8_t> mask;
    SplashPlace place;
    float fHueShift;
    const MaskView* pSelection;
};

Plane<uint8_t> SamplesOf(const BufferData& mask) {
    return {mask.pBuffer, mask.nWidth, mask.nHeight, static_cast<size_t>(mask.nStride)};
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/colour/hue_shift.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/colour_splash.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CColorsplashControl::GenerateDropperMask(const PixelBuffer& in, const BufferData& mask,
                                                 const SplashValues& values) const {
    DbgLog("CHSVColorControl::GenerateDropperMask");
    const auto& [red, green, blue, unused] = values.nDropperColor;
    const auto picked = PickedColour::From(red, green, blue, values.eDropperColorSpace);
    if (!picked) return E_INVALIDARG;
    return ChangeRuns<INSTRUCTION_SETS(MarkOtherColours)>(in, in, Dropper(*picked, values.fTolerance),
                                                          SamplesOf(mask));
}

HRESULT CColorsplashControl::ApplyColorsplashMapping(const PixelBuffer& in, const PixelBuffer& out,
                                                     const BufferData& dropperMask,
                                                     const SplashValues& values, const SplashPlace& place,
                                                     const MaskView* pSelection) const {
    CHECK_PTR(dropperMask.pBuffer);
    if (pSelection) CHECK_HR(CheckMask(*pSelection, in));
    return ChangeRuns<INSTRUCTION_SETS(SplashColours)>(
        in, out, Splash{SamplesOf(dropperMask), place, values.fHueShift, pSelection});
}

}  // namespace pixora
