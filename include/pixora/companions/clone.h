// The clone object of the companion modules: it lays a masked part of one rectangle of a picture into
// another.
//
//     a copy:  SetPictureSize, SetCopySource, Copy
//     a fill:  SetPictureSize, SetFillSource, SetFillMask, Fill
//
// The Set calls only note where the samples are. Copy and Fill do the same work and use those notes up:
//
//  1. The source is stretched to the size of the destination, and for a copy its mask with it: linearly, and
//     by the mean of the covered area where it shrinks.
//  2. Pixels whose mask is above 0 are unknown, except on the outermost rows and columns of the rectangle.
//     Where these are the border of the picture they are unknown too, and nothing flows across it.
//  3. The mode makes a top layer. Without any known pixel that is the source.
//  4. The destination becomes (top * mask + destination * (255 - mask)) / 255, rounded.
#pragma once

#include <cstdint>

#include "pixora/companions/module.h"
#include "pixora/image.h"

namespace pixora {

// Three planes of 16-bit sRGB samples, which stay the caller's.
struct CloneImage {
    MVRECT rect;  // what they show of the picture
    int32_t nReserved[2] = {};
    int32_t nPictureWidth = 0;  // of a destination; not read
    int32_t nPictureHeight = 0;
    int32_t nStride = 0;  // bytes from row to row
    int32_t nFormat = 1;  // not read
    uint16_t* pRed = nullptr;
    uint16_t* pGreen = nullptr;
    uint16_t* pBlue = nullptr;
};
static_assert(sizeof(CloneImage) == 64);

// One byte a pixel, 0..255, with the rectangle of its planes.
struct CloneMask {
    MVRECT rect;
    int32_t nStride = 0;
    const uint8_t* pValues = nullptr;
};
static_assert(sizeof(CloneMask) == 32);

// The top layer. Other values count as seamless.
enum CloneMode : int32_t {
    CLONE_COPY = 0,          // the source
    CLONE_SEAMLESS = 1,      // the source's texture, meeting the destination at the known pixels
    CLONE_MATCH_COLOUR = 2,  // the source plus its mean distance to the known pixels beside unknown ones
    CLONE_DARKEN = 3,        // the smaller of seamless and destination, in each channel
    CLONE_LIGHTEN = 4,       // the larger of them
};

// All answer E_POINTER for a null pointer, and E_INVALIDARG for an empty size, a stride that does not fit, or
// a mask of another size than its planes. Copy and Fill answer E_FAIL when a call before them is missing, and
// E_OUTOFMEMORY; a failure writes nothing.
class IClone : public IUnknown {
public:
    virtual HRESULT SetPictureSize(int32_t nWidth, int32_t nHeight) = 0;
    virtual HRESULT Reserved4() { return E_NOTIMPL; }
    virtual HRESULT Reserved5() { return E_NOTIMPL; }

    // What is to be filled, in the rectangle of the destination.
    virtual HRESULT SetFillMask(const CloneMask* pMask) = 0;
    virtual HRESULT Reserved7() { return E_NOTIMPL; }
    virtual HRESULT Reserved8() { return E_NOTIMPL; }
    virtual HRESULT Reserved9() { return E_NOTIMPL; }
    virtual HRESULT SetFillSource(const CloneImage* pSource) = 0;

    // The mask is not read.
    virtual HRESULT Fill(const CloneImage* pDestination, const CloneMask* pSourceMask, CloneMode eMode) = 0;

    virtual HRESULT SetCopySource(const CloneImage* pSource, const CloneMask* pMask) = 0;

    // The mask is not read.
    virtual HRESULT Copy(const CloneImage* pDestination, const CloneMask* pDestinationMask,
                         CloneMode eMode) = 0;

protected:
    ~IClone() = default;
};

}  // namespace pixora
