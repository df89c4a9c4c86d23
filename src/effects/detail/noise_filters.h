// The engine's own noise filters, made for 8-bit values. Renders use the denoiser of the companion modules
// (noise.h) instead, whatever a setting's filter types say.
#pragma once

#include <array>
#include <memory>

#include "effects/detail/noise.h"
#include "pixel/rgb_context.h"

namespace pixora {

enum NoiseFilterType : int32_t {
    NOISE_FILTER_WIENER = 1,
    NOISE_FILTER_WAVELET = 2,  // and every number without a name
    NOISE_FILTER_SIMILARITY = 3,
    NOISE_FILTER_LIBRARY = 4,
};

// A filter does one of the two and answers E_NOTIMPL for the other. It writes the colours of another buffer
// of the source's size (else E_INVALIDARG), and leaves its alpha.
class MvLumaChromaNoiseRemoveBase {
public:
    virtual ~MvLumaChromaNoiseRemoveBase() = default;

    virtual HRESULT LumaNoiseRemove(const PixelBuffer&, const PixelBuffer&, const CNoiseSetting&) const {
        return E_NOTIMPL;
    }
    virtual HRESULT ChromaNoiseRemove(const PixelBuffer&, const PixelBuffer&, const CNoiseSetting&) const {
        return E_NOTIMPL;
    }

protected:
    using Colour = std::array<double, 3>;

    static HRESULT CheckBuffers(const PixelBuffer& source, const PixelBuffer& destination);

    Colour ReadYUV(const PixelBuffer& buffer, int32_t x, int32_t y) const;

    // `dRounding` is added before the samples are truncated.
    void WriteYUV(const Colour& YUV, int32_t nBoundary, double dRounding, uint16_t* pixel) const;

private:
    CSRGBColorContext m_context{GammaMode::Linear};
};

// Pulls luminance towards its local mean, the more the flatter a place is beside its surroundings.
class CWeinerNoiseRemove final : public MvLumaChromaNoiseRemoveBase {
public:
    HRESULT LumaNoiseRemove(const PixelBuffer& source, const PixelBuffer& destination,
                            const CNoiseSetting& setting) const override;
};

// Replaces a pixel by the neighbour whose red is most like that of the others.
class CSimilarityNoiseRemove final : public MvLumaChromaNoiseRemoveBase {
public:
    HRESULT ChromaNoiseRemove(const PixelBuffer& source, const PixelBuffer& destination,
                              const CNoiseSetting& setting) const override;
};

// Gets ready what a setting's filter types name: the library, or a filter each for luminance and colour.
class CNoiseRemove final : public CBaseEffect {
public:
    // A filter stays, also when a later setting names another.
    HRESULT PreProcessNoiseInfo(const PixelBuffer& source, const CNoiseSetting& setting);

    // Null until a setting had that amount.
    const MvLumaChromaNoiseRemoveBase* LumaFilter() const { return m_pLumaFilter.get(); }
    const MvLumaChromaNoiseRemoveBase* ChromaFilter() const { return m_pChromaFilter.get(); }

private:
    std::unique_ptr<MvLumaChromaNoiseRemoveBase> m_pLumaFilter;
    std::unique_ptr<MvLumaChromaNoiseRemoveBase> m_pChromaFilter;
    CMvNoiseRemove m_library;
};

}  // namespace pixora
