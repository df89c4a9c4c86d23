/*
 * Splits an interleaved three-channel picture into one plane per colour, and makes thinned or
 * smoothed copies from planes already split. Take comes first, since TakeSome and TakeSmoothed
 * read from a picture that has been taken. All three allocate their planes before filling them, so
 * a failed allocation returns before any sample is written. GetPlane does the matching size check
 * for masks.
 */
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
    // Rounds up, and the last sample still lies inside: length 10 from 1 in steps of 3 gives (10 -
    // 1 + 2) / 3 = 3 samples, at 1, 4 and 7.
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
    const int32_t width = part.Width();
    const MVRECT around = GrowWithin(part, 1, picture.Rect());
    for (OwnedMask& plane : m_planes) CHECK_HR(CreateScratchBuffer(width, part.Height(), 1, plane));
    return ForEachBand(part, RegionPartCount(), [&](const MVRECT& rows, int32_t) {
        // A sum is at most 4 · 255 = 1020, which fits 16 bits.
        std::vector<uint16_t> sums(width + 2);  // of three rows, with a column on either side of the part
        for (int32_t y = rows.top; y < rows.bottom; ++y) {
            for (int32_t colour = 0; colour < 3; ++colour) {
                const uint8_t* const above = picture.Row(colour, std::max(y - 1, around.top));
                const uint8_t* const row = picture.Row(colour, y);
                const uint8_t* const below = picture.Row(colour, std::min(y + 1, around.bottom - 1));
                for (int32_t x = around.left; x < around.right; ++x)
                    sums[x + 1 - part.left] = static_cast<uint16_t>(above[x] + 2 * row[x] + below[x]);
                // At the picture's own edge there is no neighbouring column to sum, so the
                // outermost one is repeated; elsewhere the loop above has filled this place.
                if (around.left == part.left) sums.front() = sums[1];
                if (around.right == part.right) sums.back() = sums[width];
                uint8_t* __restrict const to = m_planes[colour].Row(y - part.top);
                // The weights 1, 2, 1 in both directions add up to 16, and the 8 rounds to
                // nearest.
                for (int32_t x = 0; x < width; ++x)
                    to[x] = static_cast<uint8_t>((sums[x] + 2 * sums[x + 1] + sums[x + 2] + 8) / 16);
            }
        }
        return S_OK;
    });
}

HRESULT GetPlane(const OrvinMask& mask, const MVRECT& size, MaskPlane& plane) {
    // A negative stride leaves no width in range, so the cast to size_t below cannot wrap.
    if (!InRange(size.Width(), 0, std::min(mask.nWidth, mask.nStride)) ||
        !InRange(size.Height(), 0, mask.nHeight))
        return E_INVALIDARG;
    plane = {mask.pSamples, size.Width(), size.Height(), static_cast<size_t>(mask.nStride)};
    return S_OK;
}

}  // namespace pixora::segmentation
