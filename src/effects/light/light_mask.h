// The mask of versions 3 to 5 of light: how much darker a pixel is than its surroundings, judged on a
// logarithmic scale at three sizes. The mapping darkens by it, which keeps detail where the curves flatten
// it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "cache/data_cache.h"
#include "pixel/pixel_buffer.h"

namespace pixora {

// The three box blurs, from small to large, as they fit into the whole picture. The last one is the margin.
using MaskRadii = std::array<int32_t, 3>;
MaskRadii GetMaskRadii3(int32_t nImgWidth, int32_t nImgHeight);
MaskRadii GetMaskRadii4(int32_t nImgWidth, int32_t nImgHeight, float fResizeRatio);

// Fill a mask of one sample a pixel, as large as the source. fGradientMin is the mean logarithmic difference
// that gives a full mask; E_INVALIDARG unless it is negative, as that of a measured picture is.
HRESULT GetLumiGradientMask3(const PixelBuffer& pixelBufferSrc, const MaskRadii& radii, float fGradientMin,
                             const PixelBuffer& pixelBufferMask);
HRESULT GetLumiGradientMask4(const PixelBuffer& pixelBufferSrc, const MaskRadii& radii, float fGradientMin,
                             const PixelBuffer& pixelBufferMask);

// The logarithm of x + 1 for all samples x: in double precision for version 3, in single for version 4.
template <class Real>
std::span<const Real> LightLogTable();

// The power of 0.55 that luminance and mask go through: 256 entries for 8-bit values, else 65536.
std::span<const uint32_t> LightMaskTable(int32_t nBoundary);

// Version 3's luminance. It truncates some greys to the level below.
inline int32_t MeanOfChannels(int32_t blue, int32_t green, int32_t red) {
    return static_cast<int32_t>((blue * 0.3333333 + green * 0.3333334) + red * 0.3333333);
}

// The mask does not depend on the sliders.
struct LightingTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_LIGHT;
    static constexpr const char* kContent = "Lighting mask";

    OwnedPixelBuffer gradientMask;

    HRESULT CreateCache(int32_t width, int32_t height);
};

}  // namespace pixora
