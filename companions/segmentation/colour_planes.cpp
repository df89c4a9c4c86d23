#include "colour_planes.h"

#include "runtime/check.h"
#include "runtime/each_row.h"

namespace pixora::segmentation {

HRESULT ColourPlanes::Take(const OrvinImage& image) {
    const int32_t width = image.nWidth;
    if (image.nChannels != 3 || image.nStride < int64_t{3} * width) return E_INVALIDARG;
    for (OwnedMask& plane : m_planes) CHECK_HR(CreateScratchBuffer(width, image.nHeight, 1, plane));
    return ForEachRow(Rect(), [&](int32_t y) {
        for (int32_t colour = 0; colour < 3; ++colour) {
            const uint8_t* const from = image.pSamples + ptrdiff_t{image.nStride} * y + colour;
            uint8_t* __restrict const to = m_planes[colour].Row(y);
            for (int32_t x = 0; x < width; ++x) to[x] = from[3 * x];
        }
    });
}

HRESULT GetPlane(const OrvinMask& mask, const MVRECT& size, MaskPlane& plane) {
    if (!InRange(size.Width(), 0, std::min(mask.nWidth, mask.nStride)) ||
        !InRange(size.Height(), 0, mask.nHeight))
        return E_INVALIDARG;
    plane = {mask.pSamples, size.Width(), size.Height(), static_cast<size_t>(mask.nStride)};
    return S_OK;
}

}  // namespace pixora::segmentation
