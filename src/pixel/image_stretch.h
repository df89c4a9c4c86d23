#pragma once

#include <cstdint>

#include "pixel/host_rows.h"
#include "pixel/pixel_buffer.h"
#include "pixora/image.h"
#include "pixora/result.h"

namespace pixora {

enum StretchMode : int32_t {
    MV_STRETCH_IPP_LINEAR = 0,
    MV_STRETCH_IPP_CUBIC = 1,
    MV_STRETCH_IPP_SUPER = 2,  // mean of the covered area where the picture shrinks
    MV_STRETCH_IPP_LANCZOS = 3,
};

// A rectangle of the picture that a source becomes when it is stretched to nWidth x nHeight.
struct StretchWindow {
    int32_t nSourceWidth = 0;
    int32_t nSourceHeight = 0;
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    MVRECT rect;  // not empty, and inside the stretched picture
    int32_t nMode = MV_STRETCH_IPP_LINEAR;

    // The samples of the source that it is made from.
    MVRECT SourceRect() const;
};

// Resizes a picture or mask to the size of the destination, which the caller allocates in the source's pixel
// format. Only samples are written: the colour space of the result is for the caller to note. Pixel centres
// keep their place and the edge repeats; unknown modes are linear.
//
// E_FAIL for an empty source or destination, E_INVALIDARG for formats of three channels.
class CImageStretch {
public:
    HRESULT StretchImage(const PixelBuffer& source, const PixelBuffer& destination, int32_t nMode) const;
    HRESULT StretchImage(const HostRows& source, const BufferData& destination, int32_t nMode) const;

    // A plane of one sample a pixel: linearly, and by the mean of the covered area where it shrinks.
    HRESULT StretchPlane(Plane<const uint8_t> source, Plane<uint8_t> destination) const;
    HRESULT StretchPlane(Plane<const uint16_t> source, Plane<uint16_t> destination) const;

    // Only the given region of a PF_GRAY8 mask. What reaches out of the mask repeats its edge; E_INVALIDARG
    // if all of it lies outside.
    HRESULT StretchImageROI(const BufferData& source, const BufferData& destination, const ROI& rectSrcROI,
                            int32_t nMode) const;

    // Only a window, with the bytes that it has in the whole stretch. The source shows the window's
    // SourceRect and the destination its rectangle; E_INVALIDARG for other sizes.
    HRESULT StretchImage(const HostRows& source, const BufferData& destination,
                         const StretchWindow& window) const;
};

}  // namespace pixora
