#pragma once

#include <cstdint>

#include "runtime/region_kernel.h"
#include "strategies/blur_strategy.h"

namespace pixora {

// Gaussian blur of one 16-bit plane with integer weights. BlurARGB works on a single plane too, despite its
// name, and writes ten times the blurred value. Strides hold for input and output, which must not overlap. A
// radius that does not fit into the plane is lowered until it does. Without a deviation the plane is copied.
class CGaussianBlurStrategy : public CBlurStrategy {
public:
    HRESULT BlurLuminance(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth, int32_t nHeight,
                          int32_t nStride, int32_t nRadius) override;
    HRESULT SetParam(const GaussianBlurParam* pParam) override;
    virtual HRESULT BlurARGB(const uint16_t* pInput, int32_t* pOutput, int32_t nWidth, int32_t nHeight,
                             int32_t nStride, int32_t nRadius);

protected:
    double m_dSigma = 0.0;
};

// The same blurs in floating point: faster, rounded to the nearest, with the picture mirrored at its borders.
// This is the one that engines use.
class CGaussianBlurIppStrategy final : public CGaussianBlurStrategy {
public:
    HRESULT BlurLuminance(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth, int32_t nHeight,
                          int32_t nStride, int32_t nRadius) override;
    HRESULT BlurARGB(const uint16_t* pInput, int32_t* pOutput, int32_t nWidth, int32_t nHeight,
                     int32_t nStride, int32_t nRadius) override;
};

// The blur in floating point with a window of nRadius as given, so that a region with that margin equals the
// whole picture's blur; FitBoxRadius lowers a radius for a picture. fRadius shapes the bell. Both planes have
// one size, and more than nRadius samples a side, or the answer is E_INVALIDARG.
HRESULT GaussianBlur(Plane<const uint16_t> source, Plane<uint16_t> destination, float fRadius,
                     int32_t nRadius);

}  // namespace pixora
