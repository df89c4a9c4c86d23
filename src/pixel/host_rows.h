#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "pixel/pixel_buffer.h"
#include "pixora/image.h"
#include "pixora/result.h"
#include "runtime/region_kernel.h"

namespace pixora {

// A host picture or mask, whether its rows lie in one block or apart. It only looks at them.
struct HostRows : BufferLayout {
    HostRows() = default;
    HostRows(const BufferData& buffer) : BufferLayout(buffer), pBuffer(buffer.pBuffer) {}
    HostRows(const BufferDataChunk& buffer) : BufferLayout(buffer), ppBuffer(buffer.ppBuffer) {}

    bool HasSamples() const { return pBuffer || ppBuffer; }
    int32_t Channels() const { return PixelLayoutOf(ePixelFormat).nChannel; }
    MVRECT Rect() const { return {0, 0, nWidth, nHeight}; }

    uint8_t* Row(int32_t y) const {
        return (ppBuffer ? ppBuffer[y] : pBuffer + static_cast<ptrdiff_t>(nStride) * y) + nFirstByte;
    }

    // The same rows, seen through a rectangle that lies inside the picture.
    HostRows Sub(const MVRECT& rect) const;

    uint8_t* pBuffer = nullptr;    // the block, or
    uint8_t** ppBuffer = nullptr;  // a pointer for each row
    ptrdiff_t nFirstByte = 0;      // where in its row the first pixel begins
};

// Copies a rectangle of a PF_BGRA32 or PF_BGRA64 picture to the start of a buffer; 8-bit values stay as they
// are. A buffer of one channel takes the sample `channel` of each pixel. E_NOTIMPL for another format,
// E_INVALIDARG for a rectangle that does not lie inside both; then nothing is written.
HRESULT ReadHostRows(const HostRows& source, const MVRECT& rect, const PixelBuffer& destination,
                     int32_t channel = 0);

// Copies a whole buffer to the start of a PF_BGR24, PF_BGRA32 or PF_BGRA64 picture. 8-bit pictures take the
// high byte of a buffer whose boundary is 65535 if their own is 255, else the low byte. Codes as above.
HRESULT WriteHostRows(const PixelBuffer& source, const HostRows& destination);

namespace detail {

template <class T>
Plane<T> OneRow(const HostRows& rows, int32_t y) {
    return {reinterpret_cast<T*>(rows.Row(y)), rows.nWidth, 1, 0, rows.Channels()};
}
template <class T>
Plane<T> OneRow(const std::type_identity_t<Plane<T>>& plane, int32_t y) {
    return {plane.Row(y), plane.width, 1, 0, plane.step};
}

}  // namespace detail

// Runs a kernel that makes each pixel from the one at the same place, with HostRows as the source, the
// destination or both; the other is a Plane. The kernel gets one row at a time. A destination larger than the
// source keeps the pixels beyond.
template <class Functions, class Function = typename Functions::Function>
class HostKernel;

template <class Functions, class In, class Out, class Param>
class HostKernel<Functions, HRESULT (*)(const RegionPart&, Plane<const In>, Plane<Out>, const Param&)> {
public:
    template <class Source, class Destination>
    static HRESULT Run(const Source& source, const Destination& destination, const Param& param) {
        const auto kernel = Functions::Choose();
        const auto run = [&](const RegionPart& part) -> HRESULT {
            const MVRECT row{0, 0, part.source.Width(), 1};
            const RegionPart rowPart{row, row, part.index, part.count};
            HRESULT answer = S_OK;
            for (int32_t y = part.source.top; y < part.source.bottom && !FAILED(answer); ++y) {
                answer = kernel(rowPart, detail::OneRow<const In>(source, y),
                                detail::OneRow<Out>(destination, y), param);
            }
            return answer;
        };
        return RunRegion(source.Rect(), source.Rect(), Split::Rows, 0, run);
    }
};

}  // namespace pixora
