// The host's descriptors of masks, checked and turned into planes.
#pragma once

#include "pixora/image.h"
#include "strategies/mask_plane.h"

namespace pixora {

// The top left pixels of a buffer. E_INVALIDARG where it has fewer, or its stride has no room for them.
inline HRESULT GetPlane(const BufferData& buffer, int64_t nWidth, int64_t nHeight, MaskPlane& plane,
                        int32_t nPixelBytes = 1) {
    if (nWidth < 0 || nWidth > buffer.nWidth || nHeight < 0 || nHeight > buffer.nHeight ||
        nWidth * nPixelBytes > buffer.nStride)
        return E_INVALIDARG;
    plane = {buffer.pBuffer, static_cast<int32_t>(nWidth), static_cast<int32_t>(nHeight),
             static_cast<size_t>(buffer.nStride), nPixelBytes};
    return S_OK;
}

inline HRESULT GetPlane(const BufferData& buffer, MaskPlane& plane) {
    return GetPlane(buffer, buffer.nWidth, buffer.nHeight, plane);
}

// The part of the picture that a mask shows from its first sample on, and the samples of that part.
inline HRESULT GetRegion(const BufferData& mask, MVRECT& rect, MaskPlane& plane) {
    rect = mask.rectROI;
    if (rect.left == rect.right && rect.top == rect.bottom) rect = {0, 0, mask.nWidth, mask.nHeight};
    if (rect.IsEmpty()) rect = {};
    return GetPlane(mask, int64_t{rect.right} - rect.left, int64_t{rect.bottom} - rect.top, plane);
}

}  // namespace pixora
