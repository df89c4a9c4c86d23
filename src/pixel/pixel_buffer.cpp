#include "pixel/pixel_buffer.h"

#include "runtime/check.h"

namespace pixora {
namespace {

template <class Sample>
HRESULT Create(int32_t width, int32_t height, int32_t stride, int32_t depth, int32_t boundary,
               OwnedBuffer<Sample>& pixelBufferOut, int32_t channels) {
    if (width < 1 || height < 1 || channels < 1 || stride / channels < width) return E_INVALIDARG;
    const size_t bytes = static_cast<size_t>(stride) * height * sizeof(Sample);
    if (pixelBufferOut.pages.Size() != bytes) {
        pixelBufferOut.pages = {};  // first, so that old and new memory never stand side by side
        pixelBufferOut.pages = platform::Pages(bytes);
    }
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

}  // namespace

HRESULT CreatePixelBuffer(int32_t nWidth, int32_t nHeight, int32_t nStride, int32_t nColorDepth,
                          int32_t nChannelBoundary, OwnedPixelBuffer& pixelBufferOut, int32_t nChannel) {
    return Create(nWidth, nHeight, nStride, nColorDepth, nChannelBoundary, pixelBufferOut, nChannel);
}

HRESULT CreateIntPixelBuffer(int32_t nWidth, int32_t nHeight, int32_t nStride, int32_t nColorDepth,
                             int32_t nChannelBoundary, OwnedIntPixelBuffer& pixelBufferOut,
                             int32_t nChannel) {
    return Create(nWidth, nHeight, nStride, nColorDepth, nChannelBoundary, pixelBufferOut, nChannel);
}

}  // namespace pixora
