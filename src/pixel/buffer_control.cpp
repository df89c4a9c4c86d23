/*
 * Moves pictures between the host's rows and 16-bit pixel buffers. Preparation checks format and
 * region, then either points the buffer at the host's memory or gives it pages of its own. Input
 * is read into such pages at once; output is written back by the post-processing step, which
 * recognises a buffer that is the host's memory and skips the copy. For regions, the host's rows
 * are cut first and the buffer covers just that part, so preparation and post-processing must be
 * given the same region.
 */
#include "pixel/buffer_control.h"

#include <algorithm>

#include "platform/clock.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"

namespace pixora {
namespace {

// Measures its own life for a caller who wants to know.
class Timer {
public:
    explicit Timer(double* pdSeconds) : m_pdSeconds(pdSeconds) {}
    Timer(const Timer&) = delete;
    ~Timer() {
        // Runs on each way out once the timer exists, also after a failure. Callers check their
        // arguments before they create it, so a rejected call leaves the caller's number
        // untouched.
        if (m_pdSeconds) *m_pdSeconds = platform::Seconds() - m_dStart;
    }

private:
    double* m_pdSeconds;
    double m_dStart = platform::Seconds();
};

bool IsPicture(const HostRows& host) {
    return host.ePixelFormat == PF_BGRA32 || host.ePixelFormat == PF_BGRA64;
}

bool IsRegion(const MVRECT& area, const MVRECT& region) {
    // An empty region is refused by itself, wherever it lies.
    return !region.IsEmpty() && Contains(area, region);
}

HRESULT CheckSource(const HostRows& bufferIn, const MVRECT& region) {
    // The order decides the error: missing samples come before the format, and the format before
    // the region.
    if (!bufferIn.HasSamples()) return MissingPointer("bufferIn.pBuffer");
    if (!IsPicture(bufferIn)) return bufferIn.ppBuffer ? E_INVALIDARG : E_NOTIMPL;
    return IsRegion(bufferIn.Rect(), region) ? S_OK : E_INVALIDARG;
}

// Own asks for separate pages. The other value is a wish: it is met only for 16-bit BGRA that lies
// in one piece, and otherwise gives separate pages too.
enum class Samples { Own, OfHostIfPossible };

// Makes the buffer one for a picture like the host's.
HRESULT Prepare(const HostRows& host, Samples samples, const char* form, OwnedPixelBuffer& pixelBuffer,
                int32_t channels = 4) {
    std::ranges::copy(host.byHostData, pixelBuffer.byHostData.begin());
    if (samples == Samples::OfHostIfPossible && host.pBuffer && host.ePixelFormat == PF_BGRA64) {
        // Empty pages mark a buffer that looks at the host's memory; Read relies on this. Pages
        // from an earlier use are let go here.
        pixelBuffer.pages = {};
        pixelBuffer.pBuffer = reinterpret_cast<uint16_t*>(host.Row(0));
        pixelBuffer.nWidth = host.nWidth;
        pixelBuffer.nHeight = host.nHeight;
        // From bytes to 16-bit samples: 800 becomes 400.
        pixelBuffer.nStride = host.nStride / 2;
        pixelBuffer.nColorDepth = host.nColorDepth;
        pixelBuffer.nChannelBoundary = host.nChannelBoundary;
        pixelBuffer.nChannel = channels;
        return S_OK;
    }
    // Rows are packed, so a width of 100 gives a stride of 400 samples for four channels and 100
    // for one.
    const HRESULT hr = CreatePixelBuffer(host.nWidth, host.nHeight, host.nWidth * channels, host.nColorDepth,
                                         host.nChannelBoundary, pixelBuffer, channels);
    if (hr == E_OUTOFMEMORY) DbgLog("[Warning][%s] E_OUTOFMEMORY!", form);
    return hr;
}

HRESULT Read(const HostRows& host, Samples samples, const char* form, OwnedPixelBuffer& pixelBufferIn) {
    if (const HRESULT hr = Prepare(host, samples, form, pixelBufferIn); FAILED(hr)) return hr;
    pixelBufferIn.eColorSpace = host.eColorSpace;
    // A buffer without pages shows the host's pixels already, so only separate pages have to be
    // filled.
    return pixelBufferIn.pages ? ReadHostRows(host, host.Rect(), pixelBufferIn) : S_OK;
}

}  // namespace

// Points to the samples of the buffer without owning them, so the buffer must outlive the result.
// The stride goes back from samples to bytes.
BufferData AsHostPicture(const PixelBuffer& buffer) {
    return {{reinterpret_cast<uint8_t*>(buffer.pBuffer)},
            {buffer.nWidth, buffer.nHeight, buffer.nStride * static_cast<int32_t>(sizeof(uint16_t)),
             buffer.nColorDepth, buffer.nChannelBoundary, buffer.nChannel == 1 ? PF_GRAY16 : PF_BGRA64,
             buffer.eColorSpace}};
}

HRESULT CBufferControl::m_fnPreProcessInputBuffer(const HostRows& bufferIn, OwnedPixelBuffer& pixelBufferIn,
                                                  bool bForceCopy) {
    // Comes before CheckSource so that an unsuitable format gives E_NOTIMPL for rows that lie
    // apart too, where CheckSource would say E_INVALIDARG.
    if (!IsPicture(bufferIn)) return E_NOTIMPL;
    if (const HRESULT hr = CheckSource(bufferIn, bufferIn.Rect()); FAILED(hr)) return hr;
    pixelBufferIn.rectROI = bufferIn.rectROI;
    return Read(bufferIn, bForceCopy ? Samples::Own : Samples::OfHostIfPossible, __func__, pixelBufferIn);
}

HRESULT CBufferControl::m_fnPreProcessOutputBuffer(const HostRows& bufferOut,
                                                   OwnedPixelBuffer& pixelBufferOut,
                                                   bool bForceCreateBuffer) {
    if (!IsPicture(bufferOut)) return E_NOTIMPL;
    // Rows that lie apart take the way of an input, so the buffer starts with what the host's
    // picture holds. On the way below, the host's pixels are not read into separate pages.
    if (bufferOut.ppBuffer) return m_fnPreProcessInputBuffer(bufferOut, pixelBufferOut);
    pixelBufferOut.rectROI = bufferOut.rectROI;
    return Prepare(bufferOut, bForceCreateBuffer ? Samples::Own : Samples::OfHostIfPossible, __func__,
                   pixelBufferOut);
}

HRESULT CBufferControl::m_fnPreProcessBuffer(const HostRows& bufferIn, const HostRows& bufferOut,
                                             OwnedPixelBuffer& pixelBufferIn,
                                             OwnedPixelBuffer& pixelBufferOut) {
    // If the output fails after this, the input stays prepared.
    CHECK_HR(m_fnPreProcessInputBuffer(bufferIn, pixelBufferIn));
    CHECK_HR(m_fnPreProcessOutputBuffer(bufferOut, pixelBufferOut));
    return S_OK;
}

HRESULT CBufferControl::m_fnPostProcessOutputBuffer(const HostRows& bufferOut,
                                                    const PixelBuffer& pixelBufferOut) {
    // Sizes are compared before anything else, so a mismatch fails even when there are no samples
    // to write.
    if (pixelBufferOut.nWidth != bufferOut.nWidth || pixelBufferOut.nHeight != bufferOut.nHeight)
        return E_FAIL;
    if (!pixelBufferOut.pBuffer || !bufferOut.HasSamples()) return S_OK;
    // The same first sample means that the buffer is the host's memory and the result is already
    // in place.
    if (reinterpret_cast<uint8_t*>(pixelBufferOut.pBuffer) == bufferOut.Row(0)) return S_OK;
    return WriteHostRows(pixelBufferOut, bufferOut);
}

HRESULT CBufferControl::m_fnPreProcessBufferROI(const HostRows& bufferIn, const HostRows& bufferOut,
                                                OwnedPixelBuffer& pixelBufferIn,
                                                OwnedPixelBuffer& pixelBufferOut) {
    const MVRECT srcROI = bufferIn.rectROI, dstROI = bufferOut.rectROI;
    if (!IsRegion(bufferIn.Rect(), srcROI) || !IsRegion(bufferOut.Rect(), dstROI)) return E_INVALIDARG;
    CHECK_HR(m_fnPreProcessInputBufferROI(bufferIn, pixelBufferIn, srcROI));
    // A part of the output is made in separate pages and reaches the host only through
    // m_fnPostProcessOutputBufferROI. A region that covers everything may use the host's memory
    // directly.
    const bool bForceCreateBuffer = dstROI != bufferOut.Rect();
    CHECK_HR(m_fnPreProcessOutputBuffer(bufferOut.Sub(dstROI), pixelBufferOut, bForceCreateBuffer));
    // The buffer holds just the region and counts from its own corner: 100, 50 to 300, 150 in the
    // host's picture is 0, 0 to 200, 100 here.
    pixelBufferOut.rectROI = pixelBufferOut.Rect();
    return S_OK;
}

HRESULT CBufferControl::m_fnPostProcessOutputBufferROI(const HostRows& bufferOut,
                                                       const PixelBuffer& pixelBufferOut) {
    if (!IsRegion(bufferOut.Rect(), bufferOut.rectROI)) return E_INVALIDARG;
    // Cuts the rows as the preparation did; with another size the call below returns E_FAIL.
    return m_fnPostProcessOutputBuffer(bufferOut.Sub(bufferOut.rectROI), pixelBufferOut);
}

HRESULT CBufferControl::m_fnPreProcessInputBufferROI(const HostRows& bufferIn,
                                                     OwnedPixelBuffer& pixelBufferIn, const MVRECT& srcROI,
                                                     double* pdSeconds) {
    if (const HRESULT hr = CheckSource(bufferIn, srcROI); FAILED(hr)) return hr;
    const Timer timer(pdSeconds);
    // Asks for separate pages, so later changes to the buffer do not reach the host's picture.
    return Read(bufferIn.Sub(srcROI), Samples::Own, __func__, pixelBufferIn);
}

HRESULT CBufferControl::m_fnCopySourceROI(const PixelBuffer& pixelBufferSrc, OwnedPixelBuffer& pixelBufferOut,
                                          const MVRECT& srcROI, double* pdSeconds) {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    if (!IsRegion(pixelBufferSrc.Rect(), srcROI)) return E_INVALIDARG;
    const Timer timer(pdSeconds);
    const PixelBuffer region = pixelBufferSrc.Sub(srcROI);
    const HRESULT hr = CreateScratchBuffer(region.nWidth, region.nHeight, region.nChannel, pixelBufferOut,
                                           region.nColorDepth, region.nChannelBoundary);
    if (FAILED(hr)) return hr;
    // The scratch buffer was created with size, channels, depth and boundary; the colour space and
    // the host's bytes have to be carried over separately.
    pixelBufferOut.eColorSpace = region.eColorSpace;
    pixelBufferOut.byHostData = region.byHostData;
    return CopyPlane<uint16_t>(region.View(), pixelBufferOut.View());
}

HRESULT CBufferControl::m_fnPreProcessInputBufferBGR(const HostRows& bufferIn,
                                                     std::span<OwnedPixelBuffer, 3> pixelBufferBGR,
                                                     const MVRECT& srcROI) {
    if (const HRESULT hr = CheckSource(bufferIn, srcROI); FAILED(hr)) return hr;
    const HostRows region = bufferIn.Sub(srcROI);
    for (int32_t channel = 0; channel < 3; ++channel) {
        OwnedPixelBuffer& plane = pixelBufferBGR[channel];
        // One channel cannot be shown in place among interleaved pixels, so each plane gets its
        // own pages. Plane 0 takes channel 0, and so on; a failure leaves the earlier planes
        // filled.
        const HRESULT hr = Prepare(region, Samples::Own, "m_fnPreProcessInputBuffer", plane, 1);
        if (FAILED(hr)) return hr;
        plane.eColorSpace = region.eColorSpace;
        CHECK_HR(ReadHostRows(region, region.Rect(), plane, channel));
    }
    return S_OK;
}

HRESULT CBufferControl::m_fnGetPixelRGB(const HostRows& bufferIn, int32_t x, int32_t y, uint16_t* RGB) {
    CHECK_PTR(RGB);
    // The last valid position is width - 1, height - 1. This test must come before the pixel's
    // address is taken.
    if (x < 0 || x >= bufferIn.nWidth || y < 0 || y >= bufferIn.nHeight) return E_INVALIDARG;
    if (!IsPicture(bufferIn)) return E_NOTIMPL;
    if (!bufferIn.HasSamples()) return E_POINTER;
    // Cutting out a region of one pixel makes Row(0) its address, so no offset is computed here.
    const uint8_t* pixel = bufferIn.Sub({x, y, x + 1, y + 1}).Row(0);
    for (int32_t c = 0; c < 3; ++c) {
        // Pixels lie as blue, green, red, so index 2 - c puts red first. Samples of 8 bits are not
        // widened: 255 stays 255 in the 16-bit result.
        RGB[c] = bufferIn.ePixelFormat == PF_BGRA32 ? pixel[2 - c]
                                                    : reinterpret_cast<const uint16_t*>(pixel)[2 - c];
    }
    return S_OK;
}

}  // namespace pixora
