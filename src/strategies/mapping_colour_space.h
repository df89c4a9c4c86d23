// Strategies that map one component of another colour model and leave the others.
#pragma once

#include "strategies/mapping.h"

namespace pixora {

// Lightness of HSL.
class CHSLMappingStrategy final : public CMappingStrategy {
public:
    HRESULT ApplyMapping(Source source, Destination destination) const override;
};

// Value of HSV.
class CHSVMappingStrategy final : public CMappingStrategy {
public:
    HRESULT ApplyMapping(Source source, Destination destination) const override;
};

// Lightness of CIE L*a*b*.
class CLABMappingStrategy final : public CMappingStrategy {
public:
    HRESULT ApplyMapping(Source source, Destination destination) const override;
};

// Saturation of HSL, for samples from 0 to 255 only.
class CHSLSaturationMappingStrategy final : public CMappingStrategy {
public:
    HRESULT ApplyMapping(Source source, Destination destination) const override;
};

}  // namespace pixora
