/*
 * Stretches pictures and planes of one or four channels, whole, from a region of the source, or
 * for one window of a larger destination. Every public form checks its input, has Plan make a
 * resize axis for columns and one for rows, and passes this Stretch to Run. Run adds the work
 * memory and starts the kernel for the source's format on all parts. The source given to Run must
 * begin at the plan's SourceRect, not at the corner of the whole picture.
 */
#include "pixel/image_stretch.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>
#include <vector>

#include "pixel/plane_record.h"
#include "platform/pages.h"
#include "platform/resize.h"
#include "platform/vectors.h"
#include "runtime/check.h"

namespace pixora {
namespace {

// The order of the members matters: nWork is calculated from columns and rows through SourceRect,
// so both must be set before it. With a source 5 and a destination 3 pixels wide, nWork is (5 + 1)
// / 2 * 16 = 48 floats, or three lines of 64 bytes.
struct Stretch {
    platform::ResizeAxis columns;
    platform::ResizeAxis rows;
    int32_t nParts = RegionPartCount();
    // For each part, the longer of a source and a destination row twice in four lanes, in whole cache lines
    size_t nWork = (std::max<size_t>(SourceRect().Width(), columns.first.size()) + 1) / 2 * 16;
    // Not owned: Run points it at scratch memory that lives as long as that call.
    float* pWork = nullptr;

    MVRECT SourceRect() const { return {columns.Begin(), rows.Begin(), columns.End(), rows.End()}; }
    size_t WorkBytes() const { return nWork * nParts * sizeof(float); }
};

}  // namespace
}  // namespace pixora

// The kernels take a Stretch as their parameter, so its definition has to come before this.
#define PIXORA_INL "pixel/image_stretch.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Any mode without a case of its own is stretched linearly.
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

// Stretches `region` of the window's source.
Stretch Plan(const StretchWindow& window, const MVRECT& region) {
    // The axes get the full size of the destination along with the part that the window shows, so
    // a window is planned as a piece of the whole stretch.
    const auto kind = InterpolationOf(window.nMode);
    const MVRECT& rect = window.rect;
    return {platform::MakeResizeAxis(kind, region.left, region.right, window.nSourceWidth, window.nWidth,
                                     rect.left, rect.Width()),
            platform::MakeResizeAxis(kind, region.top, region.bottom, window.nSourceHeight, window.nHeight,
                                     rect.top, rect.Height())};
}

Stretch Plan(const HostRows& source, const MVRECT& region, const HostRows& destination, int32_t nMode) {
    return Plan(
        {source.nWidth, source.nHeight, destination.nWidth, destination.nHeight, destination.Rect(), nMode},
        region);
}

template <class Sample, int kChannels>
using AcceleratorStretch = RegionKernel<Split::Rows, INSTRUCTION_SETS(StretchRows<Sample, kChannels>)>;

// The source shows the stretch's SourceRect.
HRESULT Run(const HostRows& source, const BufferData& destination, Stretch stretch) {
    const auto pBuf = platform::Pages::Scratch(stretch.WorkBytes());
    CHECK_ALLOC(pBuf);
    stretch.pWork = pBuf.Data<float>();
    std::vector<const uint8_t*> rows(source.nHeight);
    for (int32_t y = 0; y < source.nHeight; ++y) rows[y] = source.Row(y);
    // A plane one element wide whose elements are row pointers. This way the kernels read a source
    // in one block and one with separate rows alike.
    const Plane<const uint8_t* const> from{rows.data(), 1, source.nHeight, 1};
    // A plane of bytes for 16-bit samples too, as nStride counts bytes.
    const Plane<uint8_t> to{destination.pBuffer, destination.nWidth, destination.nHeight,
                            static_cast<size_t>(destination.nStride)};
    // WorkBytes has room for nParts parts, so the region must be split by the same number.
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

}  // namespace

HRESULT CImageStretch::StretchImage(const PixelBuffer& source, const PixelBuffer& destination,
                                    int32_t nMode) const {
    return StretchImage(Describe<uint16_t>(source.View()), Describe<uint16_t>(destination.View()), nMode);
}

HRESULT CImageStretch::StretchPlane(Plane<const uint8_t> source, Plane<uint8_t> destination) const {
    return StretchImage(Describe(source), Describe<uint8_t>(destination), MV_STRETCH_IPP_SUPER);
}

HRESULT CImageStretch::StretchPlane(Plane<const uint16_t> source, Plane<uint16_t> destination) const {
    return StretchImage(Describe(source), Describe<uint16_t>(destination), MV_STRETCH_IPP_SUPER);
}

HRESULT CImageStretch::StretchImage(const HostRows& source, const BufferData& destination,
                                    int32_t nMode) const {
    const int32_t channels = source.Channels();
    // Comes before the test for empty pictures, so PF_BGR24 with its three channels gives
    // E_INVALIDARG even when there are no samples.
    if (channels != 1 && channels != 4) return E_INVALIDARG;
    if (IsEmpty(source) || IsEmpty(destination)) return E_FAIL;
    const auto kind = InterpolationOf(nMode);
    DbgLog("CImageStretch StretchImage nMode(%d) dXFactor(%f) dYFactor(%f)", static_cast<int>(kind),
           static_cast<double>(destination.nWidth) / source.nWidth,
           static_cast<double>(destination.nHeight) / source.nHeight);
    Stretch stretch = Plan(source, source.Rect(), destination, nMode);
    // Narrows the source to what the plan reads, so that row 0 and column 0 in Run are where the
    // axes begin.
    const HostRows read = source.Sub(stretch.SourceRect());
    return Run(read, destination, std::move(stretch));
}

HRESULT CImageStretch::StretchImageROI(const BufferData& source, const BufferData& destination,
                                       const ROI& rectSrcROI, int32_t nMode) const {
    if (source.ePixelFormat != PF_GRAY8) return E_INVALIDARG;
    if (IsEmpty(source) || IsEmpty(destination) || rectSrcROI.width < 1 || rectSrcROI.height < 1)
        return E_FAIL;
    const MVRECT region{rectSrcROI.x, rectSrcROI.y, rectSrcROI.x + rectSrcROI.width,
                        rectSrcROI.y + rectSrcROI.height};
    // A region may stick out of the picture and is refused only if it lies wholly outside. In a
    // picture 100 wide, x = -10 with width 30 spans -10 to 20 and is accepted; x = 100 is not.
    if (region.left >= source.nWidth || region.right <= 0 || region.top >= source.nHeight ||
        region.bottom <= 0)
        return E_INVALIDARG;
    const auto kind = InterpolationOf(nMode);
    Stretch stretch = Plan(source, region, destination, nMode);
    DbgLog("StretchImageROI nMode(%d) xFactor(%f) yFactor(%f) BufferSize: (%d)", static_cast<int>(kind),
           static_cast<double>(destination.nWidth) / region.Width(),
           static_cast<double>(destination.nHeight) / region.Height(), static_cast<int>(stretch.WorkBytes()));
    // Sub needs a rectangle inside the picture, so it gets what the plan reads and not the region,
    // which may reach beyond.
    const HostRows read = HostRows(source).Sub(stretch.SourceRect());
    return Run(read, destination, std::move(stretch));
}

// Plans just the first and the last pixel of the window instead of all of it. This is enough as
// long as a later destination pixel never reads from an earlier place than the ones before it. The
// window must hold at least one pixel.
MVRECT StretchWindow::SourceRect() const {
    const auto readBy = [&](int32_t x, int32_t y) {
        StretchWindow pixel = *this;
        pixel.rect = {x, y, x + 1, y + 1};
        return Plan(pixel, {0, 0, nSourceWidth, nSourceHeight}).SourceRect();
    };
    const MVRECT first = readBy(rect.left, rect.top), last = readBy(rect.right - 1, rect.bottom - 1);
    return {first.left, first.top, last.right, last.bottom};
}

// For callers who hold only a piece of the source: they ask window.SourceRect() what is needed,
// supply just that, and get just window.rect. For columns 200 to 400 of a destination 1000 wide,
// the destination buffer is 200 wide.
HRESULT CImageStretch::StretchImage(const HostRows& source, const BufferData& destination,
                                    const StretchWindow& window) const {
    if (IsEmpty(source) || IsEmpty(destination) || window.nSourceWidth < 1 || window.nSourceHeight < 1)
        return E_FAIL;
    const auto shows = [](const BufferLayout& buffer, const MVRECT& rect) {
        return buffer.nWidth == rect.Width() && buffer.nHeight == rect.Height();
    };
    if (!Contains({0, 0, window.nWidth, window.nHeight}, window.rect) || !shows(destination, window.rect))
        return E_INVALIDARG;
    Stretch stretch = Plan(window, {0, 0, window.nSourceWidth, window.nSourceHeight});
    // Only the sizes can be compared here; that the source begins at the corner of SourceRect is
    // up to the caller. Formats without a kernel are turned away by Run.
    return shows(source, stretch.SourceRect()) ? Run(source, destination, std::move(stretch)) : E_INVALIDARG;
}

}  // namespace pixora
