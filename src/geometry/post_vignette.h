// The vignette that follows the crop. It works on the host's output, whose colours it takes to the working
// space and back wherever it changes them.
#pragma once

#include <optional>

#include "geometry/vignette.h"

namespace pixora {

// Where it works. Only its own sliders and another part change that, so it may serve many renders.
class PostVignetteShape {
public:
    // Draws what is not there yet. The bytes of the mask rise to nStrength percent.
    HRESULT Draw(const CVignetteSetting& setting, int32_t nStrength, const PicturePart& part);

    const VignetteMask& Mask() const { return m_mask; }
    const VignetteWeights& Weights() const { return m_weights; }

private:
    struct Origin {
        int32_t nMidpoint, nFeather, nRoundness, nStrength, nWidth, nHeight;
        MVRECT rect;
        bool operator==(const Origin&) const = default;
    };

    std::optional<Origin> m_drawnFrom;
    VignetteMask m_mask;
    VignetteWeights m_weights;
};

// Version 3 moves tones by the curve of three times the amount, and takes every output for sRGB.
class CPostVignette : public CBaseEffect {
public:
    // Both pictures show the part, have the same depth and may be one. The setting is in range. E_INVALIDARG
    // for other formats than a render gives.
    virtual HRESULT ApplyPostVignette(const HostRows& source, const PicturePart& part,
                                      const CVignetteSetting& setting, const HostRows& destination,
                                      PostVignetteShape& shape) const;
};

// Version 6 changes the exposure, by up to 3.25 stops more or 1.5 less.
class CVignette6 final : public CPostVignette {
public:
    HRESULT ApplyPostVignette(const HostRows& source, const PicturePart& part,
                              const CVignetteSetting& setting, const HostRows& destination,
                              PostVignetteShape& shape) const override;
};

TaskRows PostVignetteTasks();

}  // namespace pixora
