/*
 * Converts rows of four-sample pixels into lightness and two chroma values and back. The sample
 * boundary picks the path in each function: 255 goes through YUV, any other value through L*a*b*
 * in the working space. A strip must therefore be written with the boundary it was read with, or
 * its chroma is taken for the wrong space.
 */
#include "effects/detail/sharpness_planes.h"

#include "pixel/lab_luv.h"
#include "pixel/rgb_context.h"
#include "runtime/check.h"
#include "runtime/round.h"

namespace pixora {
namespace {

constexpr int32_t kEightBits = 255;

HRESULT TakeLuma(const RegionPart& part, Plane<const uint16_t> pixels, Plane<uint16_t> luma,
                 const int32_t& nBoundary) {
    if (nBoundary != kEightBits) {
        // Whole rows are converted here whatever part.source.left and right say, so the kernel
        // must split by rows.
        for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
            g_LABColorContext.RGBToLRow(pixels.Row(y), luma.Row(y), pixels.width);
        }
        return S_OK;
    }
    LumiStrip lumi;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        // A row of 600 pixels goes through in pieces of 256, 256 and 88, since a strip has no room
        // for more.
        for (int32_t x = part.source.left; x < part.source.right; x += LumiStrip::kMost) {
            const int32_t count = std::min(LumiStrip::kMost, part.source.right - x);
            lumi.Read(pixels.At(x, y), count, nBoundary);
            std::copy_n(lumi.luma, count, luma.At(x, y));
        }
    }
    return S_OK;
}

// The conversions of a strip choose their own instruction set.
template <auto kFunction>
using Kernel = RegionKernel<Split::Rows, OneInstructionSet<kFunction>>;

}  // namespace

void LumiStrip::Read(const uint16_t* pPixels, int32_t nCount, int32_t nBoundary) {
    if (nBoundary != kEightBits) {
        g_LABColorContext.RGBToLABRow(pPixels, luma, chroma1, chroma2, nCount);
        return;
    }
    const CSRGBColorContext context(GammaMode::Linear);
    for (int32_t i = 0; i < nCount; ++i, pPixels += 4) {
        const double rgb[] = {double(pPixels[2]), double(pPixels[1]), double(pPixels[0])};
        double yuv[3];
        // Write has to pass the same chroma middle, 127.5, or every colour would shift.
        context.RGBToYUV(rgb, yuv, kEightBits * 0.5);
        luma[i] = static_cast<uint16_t>(Round(yuv[0]));
        chroma1[i] = Round(yuv[1]);
        chroma2[i] = Round(yuv[2]);
    }
}

void LumiStrip::Write(uint16_t* pPixels, int32_t nCount, int32_t nBoundary) const {
    if (nBoundary != kEightBits) {
        g_LABColorContext.LABToRGBRow(luma, chroma1, chroma2, pPixels, nCount);
        return;
    }
    const CSRGBColorContext context(GammaMode::Linear);
    for (int32_t i = 0; i < nCount; ++i, pPixels += 4) {
        const double yuv[] = {double(luma[i]), double(chroma1[i]), double(chroma2[i])};
        double rgb[3];
        context.YUVToRGB(yuv, rgb, kEightBits * 0.5);
        // Samples lie blue first, so the order turns round here, and the fourth, alpha, is not
        // touched.
        for (int c = 0; c < 3; ++c) pPixels[c] = static_cast<uint16_t>(Round(rgb[2 - c]));
    }
}

HRESULT RGBToLumiColorSpace(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelLumiDst) {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelLumiDst.pBuffer);
    return Kernel<&TakeLuma>::Run(pixelBufferSrc.View(), pixelLumiDst.View(),
                                  pixelBufferSrc.nChannelBoundary);
}

}  // namespace pixora
