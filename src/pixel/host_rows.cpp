/*
 * Converts samples between the pixel formats of a host and 16-bit pixel buffers. Reading and
 * writing both check pointers and sizes first, then let the format choose a conversion kernel;
 * E_NOTIMPL answers a format without one. Reading takes the two BGRA formats, while writing also
 * takes BGR24. A rectangle that is read lands at the upper left corner of the destination, since
 * Sub moves the origin of the rows to it.
 */
#include "pixel/host_rows.h"

#include <algorithm>

#define PIXORA_INL "pixel/host_rows.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

template <class In, class Out, int kShift = 0>
using Convert = HostKernel<INSTRUCTION_SETS(ConvertSamples<In, Out, kShift>)>;

}  // namespace

HostRows HostRows::Sub(const MVRECT& rect) const {
    HostRows sub = *this;
    // Rows come as a table of row pointers or as one block with a stride. In either case
    // nFirstByte skips the columns.
    if (ppBuffer)
        sub.ppBuffer += rect.top;
    else
        sub.pBuffer += static_cast<ptrdiff_t>(nStride) * rect.top;
    // Ten columns of BGRA64 are 80 bytes.
    sub.nFirstByte += static_cast<ptrdiff_t>(PixelLayoutOf(ePixelFormat).BytesPerPixel()) * rect.left;
    sub.nWidth = rect.Width();
    sub.nHeight = rect.Height();
    sub.rectROI = {};
    return sub;
}

HRESULT ReadHostRows(const HostRows& source, const MVRECT& rect, const PixelBuffer& destination,
                     int32_t channel) {
    if (!source.HasSamples() || !destination.pBuffer || !Contains(source.Rect(), rect) ||
        rect.Width() > destination.nWidth || rect.Height() > destination.nHeight)
        return E_INVALIDARG;
    switch (source.ePixelFormat) {
        case PF_BGRA32:
            return Convert<uint8_t, uint16_t>::Run(source.Sub(rect), destination.View(), channel);
        case PF_BGRA64:
            return Convert<uint16_t, uint16_t>::Run(source.Sub(rect), destination.View(), channel);
        default:
            return E_NOTIMPL;
    }
}

HRESULT WriteHostRows(const PixelBuffer& source, const HostRows& destination) {
    if (!source.pBuffer || !destination.HasSamples() || source.nWidth > destination.nWidth ||
        source.nHeight > destination.nHeight)
        return E_INVALIDARG;
    switch (destination.ePixelFormat) {
        case PF_BGR24:
        case PF_BGRA32:
            // From 65535 to 255 the high byte is kept, 0x9ABC giving 0x9A; with other boundaries
            // the sample goes over unshifted.
            return source.nChannelBoundary == 65535 && destination.nChannelBoundary == 255
                       ? Convert<uint16_t, uint8_t, 8>::Run(source.View(), destination, 0)
                       : Convert<uint16_t, uint8_t>::Run(source.View(), destination, 0);
        case PF_BGRA64:
            return Convert<uint16_t, uint16_t>::Run(source.View(), destination, 0);
        default:
            return E_NOTIMPL;
    }
}

}  // namespace pixora
