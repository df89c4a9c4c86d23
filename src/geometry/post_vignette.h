// The vignette that follows the crop. It works on the host's output, whose colours it takes to the working
// space and back wherever it changes them.
#pragma once

#include "geometry/vignette.h"

namespace pixora {

// Version 3 moves tones by the curve of three times the amount, and takes every output for sRGB.
class CPostVignette : public CBaseEffect {
public:
    // Both pictures show the part, have the same depth and may be one. The setting is in range. E_INVALIDARG
    // for other formats than a render gives.
    virtual HRESULT ApplyPostVignette(const HostRows& source, const PicturePart& part,
                                      const CVignetteSetting& setting, const HostRows& destination) const;
};

// Version 6 changes the exposure, by up to 3.25 stops more or 1.5 less.
class CVignette6 final : public CPostVignette {
public:
    HRESULT ApplyPostVignette(const HostRows& source, const PicturePart& part,
                              const CVignetteSetting& setting, const HostRows& destination) const override;
};

TaskRows PostVignetteTasks();

}  // namespace pixora
