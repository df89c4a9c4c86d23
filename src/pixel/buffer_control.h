#pragma once

#include <cstdint>
#include <span>

#include "pixel/host_rows.h"
#include "pixel/pixel_buffer.h"
#include "pixora/image.h"
#include "pixora/result.h"

namespace pixora {

// Turns pictures of the host into buffers for the engines and writes results back. Values are never rescaled
// on the way in: 8-bit values keep their numbers, depth and boundary. Each function takes BufferData and
// BufferDataChunk. Buffers free their samples themselves, and one that is handed in again keeps memory of the
// right size.
//
// All answer E_NOTIMPL for a picture that is neither PF_BGRA32 nor PF_BGRA64 (regions of a BufferDataChunk:
// E_INVALIDARG), E_POINTER for a source without samples, E_INVALIDARG for an empty region or one that reaches
// outside, and E_OUTOFMEMORY.
struct CBufferControl {
    // A whole picture. 16-bit samples in one block are used in place unless a copy is forced.
    static HRESULT m_fnPreProcessInputBuffer(const HostRows& bufferIn, OwnedPixelBuffer& pixelBufferIn,
                                             bool bForceCopy = false);

    // A buffer for the host's output. It holds the host's pixels if their rows lie apart or are used in
    // place; otherwise its samples are what CreatePixelBuffer leaves.
    static HRESULT m_fnPreProcessOutputBuffer(const HostRows& bufferOut, OwnedPixelBuffer& pixelBufferOut,
                                              bool bForceCreateBuffer = false);

    static HRESULT m_fnPreProcessBuffer(const HostRows& bufferIn, const HostRows& bufferOut,
                                        OwnedPixelBuffer& pixelBufferIn, OwnedPixelBuffer& pixelBufferOut);

    // Writes the buffer into a host picture of the same size, E_FAIL for another size. Does nothing when both
    // are the same memory or the host gave none.
    static HRESULT m_fnPostProcessOutputBuffer(const HostRows& bufferOut, const PixelBuffer& pixelBufferOut);

    // The same for the pictures' rectROI.
    static HRESULT m_fnPreProcessBufferROI(const HostRows& bufferIn, const HostRows& bufferOut,
                                           OwnedPixelBuffer& pixelBufferIn, OwnedPixelBuffer& pixelBufferOut);
    static HRESULT m_fnPostProcessOutputBufferROI(const HostRows& bufferOut,
                                                  const PixelBuffer& pixelBufferOut);

    // A copy of a region; `pdSeconds` receives the time it took.
    static HRESULT m_fnPreProcessInputBufferROI(const HostRows& bufferIn, OwnedPixelBuffer& pixelBufferIn,
                                                const MVRECT& srcROI, double* pdSeconds = nullptr);
    static HRESULT m_fnCopySourceROI(const PixelBuffer& pixelBufferSrc, OwnedPixelBuffer& pixelBufferOut,
                                     const MVRECT& srcROI, double* pdSeconds = nullptr);

    // A region as planes of blue, green and red.
    static HRESULT m_fnPreProcessInputBufferBGR(const HostRows& bufferIn,
                                                std::span<OwnedPixelBuffer, 3> pixelBufferBGR,
                                                const MVRECT& srcROI);

    // One pixel as red, green and blue. E_INVALIDARG outside the picture.
    static HRESULT m_fnGetPixelRGB(const HostRows& bufferIn, int32_t x, int32_t y, uint16_t* RGB);
};

// The other way, without a copy: a buffer as a PF_BGRA64 picture, or as PF_GRAY16 if it has one channel.
BufferData AsHostPicture(const PixelBuffer& buffer);

}  // namespace pixora
