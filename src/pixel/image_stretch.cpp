#include "pixel/image_stretch.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/pages.h"
#include "platform/resize.h"
#include "platform/vectors.h"
#include "runtime/check.h"

namespace pixora {
namespace {

struct Stretch {
    platform::ResizeAxis columns;
    platform::ResizeAxis rows;
    int32_t nParts = 0;
    size_t nWork = 0;  // for each part, a row of source samples and one of the destination's
    float* pWork = nullptr;

    size_t WorkBytes() const { return nWork * nParts * sizeof(float); }
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/image_stretch.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

platform::Interpolation InterpolationOf(int32_t nMode) {
    switch (nMode) {
        case MV_STRETCH_IPP_CUBIC:
            return platform::Interpolation::Cubic;
        case MV_STRETCH_IPP_SUPER:
            return platform::Interpolation::SuperSampling;
        case MV_STRETCH_IPP_LANCZOS:
            return platform::Interpolation::Lanczos;
        default:
            return platform::Interpolation::Linear;
    }
}

bool IsEmpty(const HostRows& rows) {
    return !rows.HasSamples() || rows.Rect().IsEmpty();
}

Stretch Plan(const HostRows& source, const MVRECT& region, const BufferData& destination,
             platform::Interpolation kind) {
    constexpr size_t kLine = 16;  // no two parts share a cache line
    const size_t samples = (static_cast<size_t>(source.nWidth) + destination.nWidth) * source.Channels();
    return {platform::MakeResizeAxis(kind, region.left, region.right, source.nWidth, destination.nWidth),
            platform::MakeResizeAxis(kind, region.top, region.bottom, source.nHeight, destination.nHeight),
            RegionPartCount(), (samples + kLine - 1) / kLine * kLine};
}

template <class Sample, int kChannels>
using AcceleratorStretch = RegionKernel<Split::Rows, INSTRUCTION_SETS(StretchRows<Sample, kChannels>)>;

HRESULT Run(const HostRows& source, const BufferData& destination, Stretch stretch) {
    const auto pBuf = platform::Pages::Scratch(stretch.WorkBytes());
    CHECK_ALLOC(pBuf);
    stretch.pWork = pBuf.Data<float>();
    std::vector<const uint8_t*> rows(source.nHeight);
    for (int32_t y = 0; y < source.nHeight; ++y) rows[y] = source.Row(y);
    const Plane<const uint8_t* const> from{rows.data(), 1, source.nHeight, 1};
    const Plane<uint8_t> to{destination.pBuffer, destination.nWidth, destination.nHeight,
                            static_cast<size_t>(destination.nStride)};
    const Region region{.parts = stretch.nParts};
    switch (source.ePixelFormat) {
        case PF_BGRA32:
            return AcceleratorStretch<uint8_t, 4>::Run(from, to, stretch, region);
        case PF_BGRA64:
            return AcceleratorStretch<uint16_t, 4>::Run(from, to, stretch, region);
        case PF_GRAY8:
            return AcceleratorStretch<uint8_t, 1>::Run(from, to, stretch, region);
        case PF_GRAY16:
            return AcceleratorStretch<uint16_t, 1>::Run(from, to, stretch, region);
        default:
            return E_INVALIDARG;
    }
}

BufferData Describe(const PixelBuffer& buffer) {
    BufferData data;
    data.pBuffer = reinterpret_cast<uint8_t*>(buffer.pBuffer);
    data.nWidth = buffer.nWidth;
    data.nHeight = buffer.nHeight;
    data.nStride = buffer.nStride * static_cast<int32_t>(sizeof(uint16_t));
    data.ePixelFormat = buffer.nChannel == 1 ? PF_GRAY16 : PF_BGRA64;
    return data;
}

}  // namespace

HRESULT CImageStretch::StretchImage(const PixelBuffer& source, const PixelBuffer& destination,
                                    int32_t nMode) const {
    return StretchImage(Describe(source), Describe(destination), nMode);
}

HRESULT CImageStretch::StretchImage(const HostRows& source, const BufferData& destination,
                                    int32_t nMode) const {
    const int32_t channels = source.Channels();
    if (channels != 1 && channels != 4) return E_INVALIDARG;
    if (IsEmpty(source) || IsEmpty(destination)) return E_FAIL;
    const auto kind = InterpolationOf(nMode);
    DbgLog("CImageStretch StretchImage nMode(%d) dXFactor(%f) dYFactor(%f)", static_cast<int>(kind),
           static_cast<double>(destination.nWidth) / source.nWidth,
           static_cast<double>(destination.nHeight) / source.nHeight);
    return Run(source, destination, Plan(source, source.Rect(), destination, kind));
}

HRESULT CImageStretch::StretchImageROI(const BufferData& source, const BufferData& destination,
                                       const ROI& rectSrcROI, int32_t nMode) const {
    if (source.ePixelFormat != PF_GRAY8) return E_INVALIDARG;
    if (IsEmpty(source) || IsEmpty(destination) || rectSrcROI.width < 1 || rectSrcROI.height < 1)
        return E_FAIL;
    const MVRECT region{rectSrcROI.x, rectSrcROI.y, rectSrcROI.x + rectSrcROI.width,
                        rectSrcROI.y + rectSrcROI.height};
    if (region.left >= source.nWidth || region.right <= 0 || region.top >= source.nHeight ||
        region.bottom <= 0)
        return E_INVALIDARG;
    const auto kind = InterpolationOf(nMode);
    Stretch stretch = Plan(source, region, destination, kind);
    DbgLog("StretchImageROI nMode(%d) xFactor(%f) yFactor(%f) BufferSize: (%d)", static_cast<int>(kind),
           static_cast<double>(destination.nWidth) / region.Width(),
           static_cast<double>(destination.nHeight) / region.Height(), static_cast<int>(stretch.WorkBytes()));
    return Run(source, destination, std::move(stretch));
}

}  // namespace pixora
