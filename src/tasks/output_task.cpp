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

HRESULT CGetOutputBuffer::m_fnProcessTask(const SourceInfo&, const CBaseTaskInfo& task, BaseTaskData&,
                                          const PixelBuffer& input, PixelBuffer&) const {
    const HostRows output = OutputRows(static_cast<const COutputBufferSetting&>(task));
    if (input.eColorSpace == output.eColorSpace) return WriteHostRows(input, output);
    if (input.eColorSpace == ROMMRGB_SPACE) {
        const HRESULT hr = g_ROMMRGBColorContext.WriteProPhotoRGBToHostRows(input, output);
        if (hr != E_NOTIMPL) return hr;
    }
    OwnedPixelBuffer converted;
    CHECK_HR(CopyPixelBuffer(input, converted));
    CHECK_HR(g_ROMMRGBColorContext.ColorTransform(converted, output.eColorSpace));
    return WriteHostRows(converted, output);
}

}  // namespace pixora
