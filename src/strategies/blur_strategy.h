#pragma once

#include <cstdint>

#include "pixora/result.h"

namespace pixora {

struct GaussianBlurParam {
    uint32_t nType = 1;    // nothing else is known
    float fRadius = 0.0f;  // read only to derive sigma
    float fSigma = -1.0f;  // standard deviation; -1 derives it from the radius
};

// What the blurs of whole buffers have in common. Strides count samples. What a blur does not offer answers
// E_NOTIMPL.
class CBlurStrategy {
public:
    virtual ~CBlurStrategy() = default;

    virtual HRESULT BlurARGB_Horizontal(const uint16_t* /*pInput*/, uint16_t* /*pOutput*/, int32_t /*nWidth*/,
                                        int32_t /*nHeight*/, int32_t /*nInStride*/, int32_t /*nOutStride*/,
                                        int32_t /*nRadius*/) {
        return E_NOTIMPL;
    }
    virtual HRESULT BlurLuminance(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth, int32_t nHeight,
                                  int32_t nStride, int32_t nRadius) = 0;
    virtual HRESULT BlurAlpha(const uint8_t* /*pInput*/, uint8_t* /*pOutput*/, int32_t /*nWidth*/,
                              int32_t /*nHeight*/, int32_t /*nStride*/, int32_t /*nRadius*/) {
        return E_NOTIMPL;
    }
    virtual HRESULT SetParam(const GaussianBlurParam* /*pParam*/) { return E_NOTIMPL; }
};

}  // namespace pixora
