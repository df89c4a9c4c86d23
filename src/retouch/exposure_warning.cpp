/*
 * Copies a four-channel picture and marks pixels beyond two luma thresholds with a colour.
 * GetOvUdExpsrImage checks its input, first copies a source that overlaps the destination, and
 * then runs Paint without thresholds over the frame around the rectangle and with them over the
 * rectangle itself. Where source and destination are the same pixels, the frame is left alone, as
 * it already holds what a copy would give.
 */
#include "retouch/exposure_warning.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "pixel/buffer_control.h"
#include "pixel/places.h"
#include "runtime/check.h"

namespace pixora {
namespace {

// Lumas are in hundredths, where a grey equals its threshold exactly. As it starts, it paints nothing.
struct Warning {
    // Refers to the caller's setting, so a Warning must not outlive the call.
    const OvUdExpsrSetting& colours;
    int32_t nShift;  // from a sample of the source to one of the destination
    int32_t nOver = INT32_MAX;
    int32_t nUnder = -1;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "retouch/exposure_warning.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Paint chooses In by the source and this the output type, which makes four pairings. A format
// other than PF_BGRA32 counts as 16-bit.
template <class In>
HRESULT PaintFrom(const HostRows& source, const HostRows& destination, const Warning& warning) {
    return destination.ePixelFormat == PF_BGRA32
               ? HostKernel<INSTRUCTION_SETS(PaintWarning<In, uint8_t>)>::Run(source, destination, warning)
               : HostKernel<INSTRUCTION_SETS(PaintWarning<In, uint16_t>)>::Run(source, destination, warning);
}

HRESULT Paint(const HostRows& source, const HostRows& destination, const MVRECT& rect,
              const Warning& warning) {
    if (rect.IsEmpty()) return S_OK;
    const auto paint = source.ePixelFormat == PF_BGRA32 ? PaintFrom<uint8_t> : PaintFrom<uint16_t>;
    return paint(source.Sub(rect), destination.Sub(rect), warning);
}

bool AreTheSamePixels(const HostRows& a, const HostRows& b) {
    // The last rows are compared too, as equal starts with different strides are not the same
    // picture.
    return a.ePixelFormat == b.ePixelFormat && a.Row(0) == b.Row(0) &&
           a.Row(a.nHeight - 1) == b.Row(b.nHeight - 1);
}

bool ShareABlock(const HostRows& a, const HostRows& b) {
    const auto beginsBeforeEnd = [](const HostRows& one, const HostRows& other) {
        const int32_t rowBytes = other.nWidth * PixelLayoutOf(other.ePixelFormat).BytesPerPixel();
        // Two ranges overlap when each begins before the other ends: 0 to 100 and 100 to 200 do
        // not. Side-by-side parts of one larger picture count as overlapping, which costs a copy.
        // std::less also orders pointers into unrelated buffers.
        return std::less<>()(one.Row(0), other.Row(other.nHeight - 1) + rowBytes);
    };
    return a.pBuffer && b.pBuffer && beginsBeforeEnd(a, b) && beginsBeforeEnd(b, a);
}

}  // namespace

HRESULT COverUnderExposure::GetOvUdExpsrImage(const HostRows& source, const HostRows& destination,
                                              const MVRECT& rect,
                                              const OvUdExpsrSetting& expsrSetting) const {
    CHECK_PTR(source.HasSamples());
    CHECK_PTR(destination.HasSamples());
    if (source.Rect() != destination.Rect()) {
        DbgLog("[GetOvUdExpsrImage] FAIL: Input ROI W, H != Output ROI W, H. ");
        return E_INVALIDARG;
    }
    int32_t nOver = expsrSetting.nOverThreshold, nUnder = expsrSetting.nUnderThreshold;
    const int32_t *over = expsrSetting.nOverColor, *under = expsrSetting.nUnderColor;
    const auto [lowest, highest] =
        std::minmax({nOver, nUnder, over[0], over[1], over[2], under[0], under[1], under[2]});
    if (lowest < 0 || highest > source.nChannelBoundary) return E_INVALIDARG;
    // Equal thresholds become the ends of the range: 128 and 128 with boundary 255 turn into 255
    // and 0.
    if (nOver == nUnder) {
        nOver = source.nChannelBoundary;
        nUnder = 0;
    }
    DbgLog("GetOvUdExpsrImage Parameter nOverThreshold(%d) nUnderThreshold(%d) \n", nOver, nUnder);

    const bool bInPlace = AreTheSamePixels(source, destination);
    HostRows input = source;
    // Declared out here because input goes on using its samples in the Paint calls below.
    OwnedPixelBuffer copy;
    if (!bInPlace && ShareABlock(source, destination)) {
        CHECK_HR(CBufferControl::m_fnPreProcessInputBuffer(source, copy, true));
        input = AsHostPicture(copy);
    }
    // Samples are shifted only from the full 16-bit range to 8 bits, where 65535 >> 8 gives 255.
    const bool bHighByte = source.nChannelBoundary == 65535 && destination.nChannelBoundary == 255 &&
                           source.ePixelFormat == PF_BGRA64 && destination.ePixelFormat == PF_BGRA32;
    const Warning unpainted{expsrSetting, bHighByte ? 8 : 0};
    if (!bInPlace) {
        for (const MVRECT& around : FrameAround(rect, source.Rect()))
            CHECK_HR(Paint(input, destination, around, unpainted));
    }
    // In hundredths, a threshold of 65535 becomes 6553500, which fits 32 bits.
    return Paint(input, destination, rect, {expsrSetting, unpainted.nShift, 100 * nOver, 100 * nUnder});
}

}  // namespace pixora
