#pragma once

#include "effects/detail/noise_filters.h"

namespace pixora {

// Shrinks the dual-tree wavelet coefficients of the luminance where they and their parents on the next level
// are weak. E_INVALIDARG for a source whose samples may pass 255.
class CMvWaveletNoiseRemove final : public MvLumaChromaNoiseRemoveBase {
public:
    HRESULT LumaNoiseRemove(const PixelBuffer& source, const PixelBuffer& destination,
                            const CNoiseSetting& setting) const override;
};

}  // namespace pixora
