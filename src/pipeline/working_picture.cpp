/*
 * Gives renders a picture in the working space, either by pointing to the host's rows or by
 * converting them into new pages. The result is stored last, so a failure leaves `picture` as it
 * was.
 */
#include "pipeline/working_picture.h"

#include "pixel/working_space.h"
#include "runtime/check.h"

namespace pixora {

HRESULT MakeWorkingPicture(const HostRows& host, WorkingPicture& picture) {
    if (host.eColorSpace == ROMMRGB_SPACE) {
        if (host.ePixelFormat != PF_BGRA64) return E_NOTIMPL;
        picture.rows = host;
        return S_OK;
    }
    if (host.ppBuffer) return E_NOTIMPL;
    if (!host.HasSamples()) {
        picture.rows = host;  // for its size; no render accepts it
        return S_OK;
    }

    PixelBuffer converted;
    converted.nWidth = host.nWidth;
    converted.nHeight = host.nHeight;
    // Counted in samples, while the stride of `rows` below is in bytes: width 100 gives 400 here
    // and 800 there.
    converted.nStride = host.nWidth * 4;
    auto pages =
        platform::Pages::Scratch(static_cast<size_t>(host.nWidth) * host.nHeight * 4 * sizeof(uint16_t));
    CHECK_ALLOC(pages);
    converted.pBuffer = pages.Data<uint16_t>();
    CHECK_HR(g_ROMMRGBColorContext.ReadHostRowsToProPhotoRGB(host, host.Rect(), converted));

    BufferData rows{{pages.Data<uint8_t>()}, host};
    rows.nStride = host.nWidth * 8;
    rows.nColorDepth = converted.nColorDepth;
    rows.nChannelBoundary = converted.nChannelBoundary;
    rows.ePixelFormat = PF_BGRA64;
    rows.eColorSpace = ROMMRGB_SPACE;
    picture.rows = rows;
    // Must follow the use of Data above, since the move empties the local `pages`.
    picture.pages = std::move(pages);
    return S_OK;
}

}  // namespace pixora
