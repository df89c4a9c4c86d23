/*
 * Builds the mask that tells how much darker a pixel is than its surroundings. The source is
 * reduced to one luminance plane, that plane is blurred at three radii, and a second kernel
 * compares it with the three blurs. One template serves both versions, with double for version 3
 * and float for version 4, and takes its logarithms and powers from tables built once. The radii
 * have to come from the size of the whole picture, so that separately processed regions get the
 * same blurs.
 */
#include "effects/light/light_mask.h"

#include <algorithm>
#include <cmath>

#include "pixel/pixel_words.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"
#include "runtime/saturate.h"
#include "strategies/box_blur.h"

namespace pixora {
namespace {

// Real is the precision of the version.
template <class Real>
struct MaskMaking {
    // The tables are borrowed from static storage and the blurs from buffers of
    // GetLumiGradientMask, so this must not outlive that call.
    const Real* pLogTable;
    const uint32_t* pnMaskMapping;
    int32_t nBoundary;
    float fGradientMin;
    std::array<Plane<const uint16_t>, 3> blurs;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/light/light_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The curve x^0.55 scaled to the table's own range and rounded. Both ends stay fixed: with 256
// entries, 0 gives 0, 255 gives 255, and 204 gives 255 * 0.8^0.55 + 0.5, which truncates to 226.
template <size_t kEntries>
struct MaskTable {
    uint32_t entry[kEntries];

    MaskTable() {
        constexpr double kBoundary = kEntries - 1;
        for (size_t x = 0; x < kEntries; ++x) {
            entry[x] = static_cast<uint32_t>(kBoundary * std::pow(x / kBoundary, 0.55) + 0.5);
        }
    }
};

template <class Real>
HRESULT GetLumiGradientMask(const PixelBuffer& pixelBufferSrc, const MaskRadii& radii, float fGradientMin,
                            const PixelBuffer& pixelBufferMask) {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferMask.pBuffer);
    // Written as a negation so that NaN is refused too, along with the 32767 of a result that was
    // never measured.
    if (!(fGradientMin < 0)) return E_INVALIDARG;
    const int32_t nWidth = pixelBufferSrc.nWidth, nHeight = pixelBufferSrc.nHeight;
    const int32_t nBoundary = std::min(pixelBufferSrc.nChannelBoundary, 65535);
    // The blurs are still empty here. The luminance kernel runs with them empty, and the loop
    // below fills them before the gradient kernel starts.
    MaskMaking<Real> making{LightLogTable<Real>().data(), LightMaskTable(nBoundary).data(), nBoundary,
                            fGradientMin};

    OwnedPixelBuffer luminance, blurs[3];
    CHECK_HR(CreateScratchBuffer(nWidth, nHeight, 1, luminance));
    using Luminance = RegionKernel<Split::Rows, INSTRUCTION_SETS(GetLuminance<Real>)>;
    CHECK_HR(Luminance::Run(pixelBufferSrc.View(), luminance.View(), making));

    CFastBlurStrategy meanBlur;
    for (size_t i = 0; i < radii.size(); ++i) {
        DbgLog("CLightDetailControl GetGradientMask radius size = %d", radii[i]);
        CHECK_HR(CreateScratchBuffer(nWidth, nHeight, 1, blurs[i]));
        // Each blur starts from the same luminance, not from the blur before it, so the radii do
        // not add up.
        CHECK_HR(
            meanBlur.BlurLuminance(luminance.pBuffer, blurs[i].pBuffer, nWidth, nHeight, nWidth, radii[i]));
        making.blurs[i] = blurs[i].View();
    }
    using Gradient = RegionKernel<Split::Rows, INSTRUCTION_SETS(GetGradientMask<Real>)>;
    return Gradient::Run(luminance.View(), pixelBufferMask.View(), making);
}

template <class Radius>
MaskRadii FittedRadii(int32_t nImgWidth, int32_t nImgHeight, Radius radius) {
    MaskRadii radii;
    for (int32_t k = 1; k <= 3; ++k) radii[k - 1] = FitBoxRadius(radius(k), nImgWidth, nImgHeight);
    return radii;
}

}  // namespace

MaskRadii GetMaskRadii3(int32_t nImgWidth, int32_t nImgHeight) {
    // Whole steps of 1024 pixels on the longer side: 2047 still counts as 1 and gives 3, 6, 9
    // before fitting, 4096 counts as 4 and gives 12, 24, 36.
    const int32_t size = std::max(std::max(nImgWidth, nImgHeight) / 1024, 1);
    return FittedRadii(nImgWidth, nImgHeight, [=](int32_t k) { return 3 * k * size; });
}

// Above the floor of 0.5 the ratio cancels out: 6000 pixels give 5.86 * 2 * k, rounded to 12, 23,
// 35. At the floor the radius is k * fResizeRatio, but at least 1. The cast saturates because a
// huge ratio would overflow an int32_t before the radius is fitted.
MaskRadii GetMaskRadii4(int32_t nImgWidth, int32_t nImgHeight, float fResizeRatio) {
    const float size =
        std::max(static_cast<float>(std::max(nImgWidth, nImgHeight)) / fResizeRatio / 1024, 0.5f);
    return FittedRadii(nImgWidth, nImgHeight, [=](int32_t k) {
        return SaturatingCast<int32_t>(0.5f +
                                       std::max(size * fResizeRatio * 2 * static_cast<float>(k), 1.0f));
    });
}

HRESULT GetLumiGradientMask3(const PixelBuffer& pixelBufferSrc, const MaskRadii& radii, float fGradientMin,
                             const PixelBuffer& pixelBufferMask) {
    return GetLumiGradientMask<double>(pixelBufferSrc, radii, fGradientMin, pixelBufferMask);
}

HRESULT GetLumiGradientMask4(const PixelBuffer& pixelBufferSrc, const MaskRadii& radii, float fGradientMin,
                             const PixelBuffer& pixelBufferMask) {
    return GetLumiGradientMask<float>(pixelBufferSrc, radii, fGradientMin, pixelBufferMask);
}

template <class Real>
std::span<const Real> LightLogTable() {
    static const struct Table {
        Real entry[65536];
        Table() {
            // The added 1 keeps black finite, as log(1) = 0.
            for (int32_t x = 0; x < 65536; ++x) entry[x] = std::log(static_cast<Real>(x + 1));
        }
    } table;
    return table.entry;
}
// The header only declares the template, so other sources depend on these two instantiations to
// link.
template std::span<const float> LightLogTable();
template std::span<const double> LightLogTable();

std::span<const uint32_t> LightMaskTable(int32_t nBoundary) {
    if (nBoundary <= 255) {
        static const MaskTable<256> narrow;
        return narrow.entry;
    }
    static const MaskTable<65536> wide;
    return wide.entry;
}

// Makes room only; the callback in CSetLight::Prepare fills the mask.
HRESULT LightingTaskCache::CreateCache(int32_t width, int32_t height) {
    DbgLog("[DataCache] create Lighting mask: (%d, %d)", width, height);
    return CreateScratchBuffer(width, height, 1, gradientMask);
}

}  // namespace pixora
