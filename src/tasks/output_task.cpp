/*
 * Writes a picture to the host's memory in the colour space that the host asked for. OutputRows
 * describes that memory from the setting, and ProcessTask tries three ways in order: a direct
 * write, a conversion during the write, and a conversion of a copy.
 */
#include "tasks/output_task.h"

#include "pixel/working_space.h"

namespace pixora {

HostRows OutputRows(const COutputBufferSetting& setting) {
    BufferLayout layout;
    layout.nWidth = setting.nWidth;
    layout.nHeight = setting.nHeight;
    layout.nStride = setting.nStride;
    layout.ePixelFormat = setting.ePixelFormat;
    layout.eColorSpace = setting.eColorSpace;
    layout.nColorDepth = 8 * PixelLayoutOf(setting.ePixelFormat).nSampleBytes;
    layout.nChannelBoundary = layout.nColorDepth == 8 ? 255 : 65535;
    if (setting.bChunk) return BufferDataChunk{{setting.ppBuffer}, layout};
    return BufferData{{setting.pBuffer}, layout};
}

HRESULT CGetOutputBuffer::ProcessTask(const SourceInfo&, const CBaseTaskInfo& task, BaseTaskData&,
                                      const PixelBuffer& input, PixelBuffer&) const {
    const HostRows output = OutputRows(static_cast<const COutputBufferSetting&>(task));
    const bool b8Bits = output.eColorSpace == SRGB_SPACE;
    // sRGB output skips this way even if the spaces match, because its alpha must still be
    // narrowed below.
    if (input.eColorSpace == output.eColorSpace && !b8Bits) return WriteHostRows(input, output);
    if (input.eColorSpace == ROMMRGB_SPACE) {
        const HRESULT hr = g_ROMMRGBColorContext.WriteProPhotoRGBToHostRows(input, output);
        // Only E_NOTIMPL leads on to the general way; success and other failures end here.
        if (hr != E_NOTIMPL) return hr;
    }
    // The input must stay as it is, so the conversion works on a copy.
    OwnedPixelBuffer converted;
    CHECK_HR(CopyPixelBuffer(input, converted));
    CHECK_HR(g_ROMMRGBColorContext.ColorTransform(converted, output.eColorSpace));
    // Where tasks work in 8 bits, too, alpha has 16 until here.
    for (int32_t y = 0; b8Bits && y < converted.nHeight; ++y) {
        // 65535 becomes 255.
        for (int32_t x = 0; x < converted.nWidth; ++x) converted.At(x, y)[3] >>= 8;
    }
    return WriteHostRows(converted, output);
}

}  // namespace pixora
