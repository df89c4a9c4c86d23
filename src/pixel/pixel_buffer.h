#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "pixora/image.h"
#include "pixora/result.h"
#include "platform/pages.h"
#include "runtime/rect.h"
#include "runtime/region_kernel.h"

namespace pixora {

struct PixelLayout {
    int32_t nChannel = 0;
    int32_t nSampleBytes = 0;

    constexpr int32_t BytesPerPixel() const { return nChannel * nSampleBytes; }
};

// All zero for an unknown format.
constexpr PixelLayout PixelLayoutOf(PixelFormat format) {
    constexpr PixelLayout kLayouts[] = {{3, 1}, {3, 2}, {4, 1}, {4, 2}, {1, 1}, {1, 2}};
    return format >= PF_BGR24 && format <= PF_GRAY16 ? kLayouts[format] : PixelLayout{};
}

// E_NOTIMPL for an unknown format.
HRESULT GetBytesPerPixel(PixelFormat ePixelFormat, int32_t& nBytes);

// What every engine reads and writes: rows of samples, four a pixel (blue, green, red, alpha) in pictures and
// one in planes and masks. It only looks at memory: a copy looks at the same samples, and nothing is freed
// with it.
template <class Sample>
struct BasicPixelBuffer {
    Sample* pBuffer = nullptr;
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    int32_t nStride = 0;           // samples from row to row
    int32_t nColorDepth = 0;       // 8 or 16; 8-bit values stand unchanged in wider samples
    int32_t nChannelBoundary = 0;  // largest sample: 255, 65535 or a mask's maximum
    int32_t nChannel = 4;          // samples from pixel to pixel
    MVRECT rectROI;
    ColorSpace eColorSpace = SRGB_SPACE;
    std::array<uint8_t, sizeof(BufferData::byHostData)> byHostData{};

    Sample* Row(int32_t y) const { return pBuffer + static_cast<ptrdiff_t>(nStride) * y; }
    Sample* At(int32_t x, int32_t y) const { return Row(y) + static_cast<ptrdiff_t>(nChannel) * x; }
    MVRECT Rect() const { return {0, 0, nWidth, nHeight}; }

    // As kernels take it.
    Plane<Sample> View() const { return {pBuffer, nWidth, nHeight, static_cast<size_t>(nStride), nChannel}; }

    // The same samples, seen through a rectangle that lies inside the buffer.
    BasicPixelBuffer Sub(const MVRECT& rect) const {
        BasicPixelBuffer sub = *this;
        sub.pBuffer = At(rect.left, rect.top);
        sub.nWidth = rect.Width();
        sub.nHeight = rect.Height();
        sub.rectROI = {};
        return sub;
    }
};

using PixelBuffer = BasicPixelBuffer<uint16_t>;
using IntPixelBuffer = BasicPixelBuffer<int32_t>;

// A buffer together with its memory, or, while `pages` is empty, a view of somebody else's.
template <class Sample>
struct OwnedBuffer : BasicPixelBuffer<Sample> {
    platform::Pages pages;

    OwnedBuffer() = default;
    OwnedBuffer(OwnedBuffer&& other) noexcept { *this = std::move(other); }
    OwnedBuffer& operator=(OwnedBuffer&& other) noexcept {
        static_cast<BasicPixelBuffer<Sample>&>(*this) =
            std::exchange(static_cast<BasicPixelBuffer<Sample>&>(other), {});
        pages = std::exchange(other.pages, {});
        return *this;
    }
};

using OwnedPixelBuffer = OwnedBuffer<uint16_t>;
using OwnedIntPixelBuffer = OwnedBuffer<int32_t>;

// Gives the buffer memory of its own and writes its size, depth, boundary and channel count; all else stays.
// Memory of the same height and stride is kept with its old samples, new memory is zero. E_INVALIDARG for
// sizes below 1 or a stride shorter than a row, E_OUTOFMEMORY leaves the buffer without samples.
HRESULT CreatePixelBuffer(int32_t nWidth, int32_t nHeight, int32_t nStride, int32_t nColorDepth,
                          int32_t nChannelBoundary, OwnedPixelBuffer& pixelBufferOut, int32_t nChannel = 4);

// The same for a buffer that is written before it is read: its samples are anything, its rows have no
// padding. There is one for uint8_t, uint16_t and int32_t.
template <class Sample>
HRESULT CreateScratchBuffer(int32_t nWidth, int32_t nHeight, int32_t nChannel,
                            OwnedBuffer<Sample>& pixelBufferOut, int32_t nColorDepth = 16,
                            int32_t nChannelBoundary = 65535);

// Gives the output samples of its own that equal those of the input, and the input's whole header.
// E_INVALIDARG for an input without samples.
HRESULT CopyPixelBuffer(const PixelBuffer& pixelBufferIn, OwnedPixelBuffer& pixelBufferOut);

// A view of the buffer's rectROI; of the whole buffer where that is empty or reaches outside. E_INVALIDARG
// for a buffer without samples.
HRESULT GetSubPixelBuffer(const PixelBuffer& pixelBuffer, PixelBuffer& view);

// Copies all samples of the input to the output, then gives views of both through the input's rectROI. Where
// that is empty or reaches outside, the views show the whole buffers and no samples are copied. E_INVALIDARG
// for a buffer without samples or an output smaller than the input.
HRESULT GetSubPixelBufferPair(const PixelBuffer& pixelBufferIn, const PixelBuffer& pixelBufferOut,
                              PixelBuffer& viewIn, PixelBuffer& viewOut);

}  // namespace pixora
