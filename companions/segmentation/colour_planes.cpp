#include "colour_planes.h"

#include "pixel/places.h"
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

HRESULT ColourPlanes::TakeSome(const ColourPlanes& picture, int32_t nFirst, int32_t nStep) {
    const auto count = [=](int32_t length) { return (length - nFirst + nStep - 1) / nStep; };
    const int32_t width = count(picture.Rect().Width()), height = count(picture.Rect().Height());
    for (OwnedMask& plane : m_planes) CHECK_HR(CreateScratchBuffer(width, height, 1, plane));
    return ForEachRow(Rect(), [&](int32_t y) {
        for (int32_t colour = 0; colour < 3; ++colour) {
            const uint8_t* const from = picture.Row(colour, nFirst + nStep * y) + nFirst;
            uint8_t* __restrict const to = m_planes[colour].Row(y);
            for (int32_t x = 0; x < width; ++x) to[x] = from[nStep * x];
        }
    });
}

HRESULT ColourPlanes::TakeSmoothed(const ColourPlanes& picture, const MVRECT& part) {
    const MVRECT all = picture.Rect();
    for (int32_t colour = 0; colour < 3; ++colour) {
        CHECK_HR(CreateScratchBuffer(part.Width(), part.Height(), 1, m_planes[colour]));
        ForEachPlace(part, [&](int32_t x, int32_t y) {
            const auto across = [&](int32_t v) {
                const uint8_t* const row = picture.Row(colour, std::clamp(v, 0, all.bottom - 1));
                return row[std::max(x - 1, 0)] + 2 * row[x] + row[std::min(x + 1, all.right - 1)];
            };
            m_planes[colour].Row(y - part.top)[x - part.left] =
                static_cast<uint8_t>((across(y - 1) + 2 * across(y) + across(y + 1) + 8) / 16);
        });
    }
    return S_OK;
}

HRESULT GetPlane(const OrvinMask& mask, const MVRECT& size, MaskPlane& plane) {
    if (!InRange(size.Width(), 0, std::min(mask.nWidth, mask.nStride)) ||
        !InRange(size.Height(), 0, mask.nHeight))
        return E_INVALIDARG;
    plane = {mask.pSamples, size.Width(), size.Height(), static_cast<size_t>(mask.nStride)};
    return S_OK;
}

}  // namespace pixora::segmentation
