/*
 * Smooths masked skin one box and one colour channel at a time. SkinSmooth fixes radii and
 * strength once, has the mask cut into boxes with a margin, and hands each to SmoothBox. There a
 * channel is gamma encoded, blurred small and then large, turned into a band and edge flags, and
 * written back to the box under the mask. GetNeighborSize derives its margin from the same Radii,
 * so the margin asked for and the reach of the blurs agree.
 */
#include "retouch/skin_smoothing.h"

#include <cmath>

#include "pixel/colour_strip.h"
#include "strategies/box_blur.h"
#include "strategies/gaussian_blur.h"
#include "strategies/mask_plane.h"
#include "tasks/local_edit_task.h"

namespace pixora {
namespace {

constexpr int32_t kMiddle = 32768;    // a band that changes nothing
constexpr int32_t kWeakBand = 6553;   // the width of the values around it that are no edge
constexpr uint8_t kKeptOfEdge = 128;  // in 255ths
constexpr int32_t PRESERVE_BLUR_RADIUS = 5;

// Skin is smoothed as the eye sees it, not in linear light.
struct Gamma {
    static const Gamma& Get() {
        static const Gamma gamma;
        return gamma;
    }

    // Adding 0.5 rounds to the nearest value, and 0 and 65535 map to themselves. Near white encode
    // rises by only 1/1.8 per step, so neighbouring linear values share a code and a round trip is
    // not exact.
    Gamma() {
        for (int32_t i = 0; i < 65536; ++i) {
            encode[i] = static_cast<uint16_t>(std::pow(i / 65535.0, 1 / 1.8) * 65535 + 0.5);
            decode[i] = static_cast<uint16_t>(std::pow(i / 65535.0, 1.8) * 65535 + 0.5);
        }
    }

    uint16_t encode[65536], decode[65536];
};

// The blurs grow with the picture, so that a preview looks like the photo.
struct Radii {
    // The unit is a 32nd of the shorter side. The small bell goes from 1 at level 0 to the unit
    // divided by 4 to 8 at level 100. A side of 3000 has a unit of 93.75, so the large radius is
    // 75 and the small one at level 100 is 93.75 / 8 = 11.7, with windows of 75 and 12.
    Radii(int32_t nImgWidth, int32_t nImgHeight, int32_t nLevel) {
        const auto side = static_cast<float>(std::min(nImgWidth, nImgHeight));
        const float unit = side * 0.03125f;
        fRadius = 0.8f * unit;
        fDRadius = 1 + nLevel / 100.0f * (unit / std::min(8.0f, 4 + side / 768 * 4) - 1);
        const auto window = [&](float radius) {
            return FitBoxRadius(static_cast<int32_t>(radius + 0.5f), nImgWidth, nImgHeight);
        };
        nLarge = window(fRadius);
        nSmall = window(fDRadius);
        nEdge = window(PRESERVE_BLUR_RADIUS);
    }

    // Each blur works on the result of the one before.
    int32_t Margin() const { return nSmall + nLarge + nEdge; }

    float fRadius, fDRadius;  // of the large and the small bell
    int32_t nLarge, nSmall, nEdge;
};

struct Smoothing {
    const Gamma& gamma;
    Radii radii;
    int32_t nAdjAmount;  // percent
    int32_t nBoundary;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "retouch/skin_smoothing.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

HRESULT SmoothBox(const PixelBuffer& pixels, const MaskView& mask, const BlurBox& part,
                  const Smoothing& how) {
    const PixelBuffer around = pixels.Sub(part.around), box = pixels.Sub(part.box);
    const int32_t width = around.nWidth, height = around.nHeight;
    // Allocated once per box and reused by the three channels, each of which overwrites what the
    // last one left.
    OwnedPixelBuffer band, fine;
    OwnedMask flags, edges;
    for (OwnedPixelBuffer* plane : {&band, &fine}) CHECK_HR(CreateScratchBuffer(width, height, 1, *plane));
    for (OwnedMask* plane : {&flags, &edges}) CHECK_HR(CreateScratchBuffer(width, height, 1, *plane));
    const Plane<const uint16_t> bandOfBox = band.Sub(part.BoxInAround()).View();
    const Plane<const uint8_t> edgesOfBox = edges.Sub(part.BoxInAround()).View();

    const Radii& radii = how.radii;
    for (int32_t channel = 0; channel < 3; ++channel) {
        CHECK_HR(ChangeStrips<INSTRUCTION_SETS(EncodeChannel)>(around, around, how, channel, band.View()));
        // The second blur reads the result of the first and overwrites the encoded channel, which
        // is not needed any more.
        CHECK_HR(GaussianBlur(band.View(), fine.View(), radii.fDRadius, radii.nSmall));
        CHECK_HR(GaussianBlur(fine.View(), band.View(), radii.fRadius, radii.nLarge));
        CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(FindBand)>::Run(fine.View(), band.View(),
                                                                            flags.View()));
        // Blurring the flags lets the protection of an edge fade out over nEdge pixels instead of
        // stopping at once.
        CHECK_HR(CFastBlurStrategy().BlurAlpha(flags.pBuffer, edges.pBuffer, width, height, flags.nStride,
                                               radii.nEdge));
        // Only the box is written; the margin around it just feeds the blurs.
        CHECK_HR(ChangeStrips<INSTRUCTION_SETS(CancelBand)>(box, box, how, channel, mask.Sub(part.box),
                                                            bandOfBox, edgesOfBox));
    }
    return S_OK;
}

struct CSetSkinSmooth final
    : LocalBlurTask<CMaskSkinSmoothAdjuster, CSkinSmoothSetting, &CMaskSkinSmoothAdjuster::SkinSmooth> {};

}  // namespace

int32_t CMaskSkinSmoothAdjuster::GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight,
                                                 const CSkinSmoothSetting& setting) {
    return setting.IsNoEffect() ? 0 : Radii(nImgWidth, nImgHeight, setting.nLevel).Margin();
}

HRESULT CMaskSkinSmoothAdjuster::SkinSmooth(const BlockWithMargin& block, std::span<const MaskView> masks,
                                            const CSkinSmoothSetting& setting) const {
    CHECK_HR(CheckMasks(masks, 1, block.pixels));
    // The power lifts small amounts: 50 becomes 100 * 0.5^(1/2.2) = 72.97, rounded to 73 percent.
    const Smoothing how{Gamma::Get(), Radii(block.nImgWidth, block.nImgHeight, setting.nLevel),
                        static_cast<int32_t>(100 * std::pow(setting.nAmount / 100.0, 1 / 2.2) + 0.5),
                        block.pixels.nChannelBoundary};
    DbgLog("[SkinSmooth] AdjAmount:(%d) Radius: (%f) DRadius: (%f)", how.nAdjAmount, how.radii.fRadius,
           how.radii.fDRadius);
    std::vector<BlurBox> boxes;
    CHECK_HR(FindBlurBoxes(masks, block, how.radii.Margin(), boxes));
    for (const BlurBox& part : boxes) {
        const auto [left, top, right, bottom] = part.around;
        DbgLog("[CMaskSkinSmoothAdjuster::SkinSmooth] mask ROI: l(%d) t(%d) r(%d) b(%d)", left, top, right,
               bottom);
        CHECK_HR(SmoothBox(block.pixels, masks[0], part, how));
    }
    return S_OK;
}

TaskRows SkinSmoothingTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetSkinSmooth>(TASK_SKIN_SMOOTH, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
