// Strategies that map one component of another colour model and leave the others. No effect uses them yet.
#pragma once

#include "strategies/mapping.h"

namespace pixora {

// Lightness of HSL.
struct CHSLMappingStrategy {
    static HRESULT ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                const PixelBuffer& destination);
};

// Value of HSV.
struct CHSVMappingStrategy {
    static HRESULT ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                const PixelBuffer& destination);
};

// Lightness of CIE L*a*b*.
struct CLABMappingStrategy {
    static HRESULT ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                const PixelBuffer& destination);
};

// Saturation of HSL, for samples from 0 to 255 only.
struct CHSLSaturationMappingStrategy {
    static HRESULT ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                const PixelBuffer& destination);
};

}  // namespace pixora
