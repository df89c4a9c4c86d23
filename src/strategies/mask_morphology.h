#pragma once

#include <cstdint>

#include "pixora/image.h"
#include "pixora/result.h"

namespace pixora {

// Grows or shrinks an 8-bit mask by a disc: each sample becomes the largest one under the disc around it, or
// the smallest one for a negative radius. Outside the plane the mask is 0.
class CMaskMorphStrategy {
public:
    // Works inside the rectangle, or everywhere when it is empty; the other samples are copied. The stride
    // holds for both planes, which may be the same one. E_INVALIDARG for radius 0 or a null plane.
    HRESULT Morph(const uint8_t* pInput, uint8_t* pOutput, int32_t nImgWidth, int32_t nImgHeight,
                  int32_t nImgStride, int32_t nRadius, const MVRECT& rectROI);
};

}  // namespace pixora
