/*
 * Allocates, copies and crops pixel buffers. The creating functions and CopyPixelBuffer share one
 * template, which differs between them just in how it gets new pages: zeroed or with any content.
 * The view functions allocate nothing; they return headers that point into the caller's memory, so
 * that memory must outlive them.
 */
#include "pixel/pixel_buffer.h"

#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

// A constructor can't be a template argument, so this function stands in for it in Create.
platform::Pages Zeros(size_t bytes) {
    return platform::Pages(bytes);
}

template <auto kAllocate, class Sample>
HRESULT Create(int32_t width, int32_t height, int32_t stride, int32_t depth, int32_t boundary,
               OwnedBuffer<Sample>& pixelBufferOut, int32_t channels) {
    // Channels are checked before they divide. Dividing the stride avoids a product that could
    // overflow: 400 / 4 = 100 admits a width of 100 and refuses 101.
    if (width < 1 || height < 1 || channels < 1 || stride / channels < width) return E_INVALIDARG;
    const size_t bytes = static_cast<size_t>(stride) * height * sizeof(Sample);
    // The stride is compared too, because 400 × 50 and 200 × 100 samples take the same bytes but
    // place rows differently.
    if (pixelBufferOut.pages.Size() != bytes || pixelBufferOut.nStride != stride) {
        pixelBufferOut.pages = {};  // first, so that old and new memory never stand side by side
        pixelBufferOut.pages = kAllocate(bytes);
    }
    // Set before the allocation check, so that a failure leaves null here and not a pointer into
    // the pages just released.
    pixelBufferOut.pBuffer = pixelBufferOut.pages.template Data<Sample>();
    pixelBufferOut.nWidth = width;
    pixelBufferOut.nHeight = height;
    pixelBufferOut.nStride = stride;
    pixelBufferOut.nColorDepth = depth;
    pixelBufferOut.nChannelBoundary = boundary;
    pixelBufferOut.nChannel = channels;
    CHECK_ALLOC(pixelBufferOut.pBuffer);
    return S_OK;
}

bool HasUsableRegion(const PixelBuffer& pixelBuffer) {
    return !pixelBuffer.rectROI.IsEmpty() && Contains(pixelBuffer.Rect(), pixelBuffer.rectROI);
}

}  // namespace

HRESULT GetBytesPerPixel(PixelFormat ePixelFormat, int32_t& nBytes) {
    const int32_t bytes = PixelLayoutOf(ePixelFormat).BytesPerPixel();
    if (!bytes) return E_NOTIMPL;
    nBytes = bytes;
    return S_OK;
}

HRESULT CreatePixelBuffer(int32_t nWidth, int32_t nHeight, int32_t nStride, int32_t nColorDepth,
                          int32_t nChannelBoundary, OwnedPixelBuffer& pixelBufferOut, int32_t nChannel) {
    return Create<Zeros>(nWidth, nHeight, nStride, nColorDepth, nChannelBoundary, pixelBufferOut, nChannel);
}

template <class Sample>
HRESULT CreateScratchBuffer(int32_t nWidth, int32_t nHeight, int32_t nChannel,
                            OwnedBuffer<Sample>& pixelBufferOut, int32_t nColorDepth,
                            int32_t nChannelBoundary) {
    // Multiplied as double, which can't overflow. A row too long for int32_t is cut to the largest
    // value, and Create then refuses it because stride / channels falls below the width.
    const auto stride = SaturatingCast<int32_t>(double{1} * nWidth * nChannel);
    return Create<platform::Pages::Scratch>(nWidth, nHeight, stride, nColorDepth, nChannelBoundary,
                                            pixelBufferOut, nChannel);
}
// The template's body is in this file, so other files can link to these three instances.
template HRESULT CreateScratchBuffer(int32_t, int32_t, int32_t, OwnedBuffer<uint8_t>&, int32_t, int32_t);
template HRESULT CreateScratchBuffer(int32_t, int32_t, int32_t, OwnedBuffer<uint16_t>&, int32_t, int32_t);
template HRESULT CreateScratchBuffer(int32_t, int32_t, int32_t, OwnedBuffer<int32_t>&, int32_t, int32_t);

HRESULT CopyPixelBuffer(const PixelBuffer& pixelBufferIn, OwnedPixelBuffer& pixelBufferOut) {
    if (!pixelBufferIn.pBuffer) return E_INVALIDARG;
    CHECK_HR(Create<platform::Pages::Scratch>(
        pixelBufferIn.nWidth, pixelBufferIn.nHeight, pixelBufferIn.nStride, pixelBufferIn.nColorDepth,
        pixelBufferIn.nChannelBoundary, pixelBufferOut, pixelBufferIn.nChannel));
    // Assigning the input's header also overwrites pBuffer. Without this saved pointer the output
    // would look at the input's samples instead of its own.
    uint16_t* const samples = pixelBufferOut.pBuffer;
    static_cast<PixelBuffer&>(pixelBufferOut) = pixelBufferIn;
    pixelBufferOut.pBuffer = samples;
    return CopyPlane<uint16_t>(pixelBufferIn.View(), pixelBufferOut.View());
}

HRESULT GetSubPixelBuffer(const PixelBuffer& pixelBuffer, PixelBuffer& view) {
    if (!pixelBuffer.pBuffer) return E_INVALIDARG;
    view = HasUsableRegion(pixelBuffer) ? pixelBuffer.Sub(pixelBuffer.rectROI) : pixelBuffer;
    return S_OK;
}

HRESULT GetSubPixelBufferPair(const PixelBuffer& pixelBufferIn, const PixelBuffer& pixelBufferOut,
                              PixelBuffer& viewIn, PixelBuffer& viewOut) {
    if (!pixelBufferIn.pBuffer || !pixelBufferOut.pBuffer ||
        !Contains(pixelBufferOut.Rect(), pixelBufferIn.Rect()))
        return E_INVALIDARG;
    const PixelBuffer in = pixelBufferIn, out = pixelBufferOut;  // a view may be the buffer it looks at
    viewIn = in;
    viewOut = out;
    if (!HasUsableRegion(in)) return S_OK;
    // The whole picture is copied, not just the region, so the output also holds the input's
    // pixels around it.
    CHECK_HR(CopyPlane<uint16_t>(in.View(), out.View()));
    // Both views take the input's header; viewOut then gets the output's memory and stride, which
    // may differ.
    viewIn = viewOut = in.Sub(in.rectROI);
    viewOut.pBuffer = out.At(in.rectROI.left, in.rectROI.top);
    viewOut.nStride = out.nStride;
    return S_OK;
}

}  // namespace pixora
