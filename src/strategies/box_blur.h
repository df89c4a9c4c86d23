#pragma once

#include <cstdint>
#include <vector>

#include "platform/pages.h"
#include "strategies/blur_strategy.h"

namespace pixora {

// The column sums that one band of a picture hands to the next. The caller starts with an empty one.
using SubSumCache = std::vector<platform::Pages>;

// Where a band of a picture lies that is blurred from top to bottom, one call a band.
enum class CacheMode : int32_t { WholeImage = 0, FirstBand = 1, MiddleBand = 2, LastBand = 3 };

// The radius, lowered until its window fits into the whole picture. Asked of a block or a region instead, it
// would differ from one to the next.
int32_t FitBoxRadius(int32_t nRadius, int32_t nPictureWidth, int32_t nPictureHeight);

// Box blur: each sample becomes the truncated mean of the square window around it, which ends at the borders
// of the buffer. The radius is taken as given, on a buffer of any size, so a region with a margin of the
// radius equals the whole picture's blur; the time does not depend on it. Input and output must not overlap.
// Any number of threads may share an object.
class CFastBlurStrategy final : public CBlurStrategy {
public:
    // Colours become the mean of those pixels in the window that are not fully transparent, or of all where
    // there are none; alpha becomes the mean of all. Both directions are blurred.
    HRESULT BlurARGB_Horizontal(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth, int32_t nHeight,
                                int32_t nInStride, int32_t nOutStride, int32_t nRadius) override;

    // One 16-bit sample a pixel.
    HRESULT BlurLuminance(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth, int32_t nHeight,
                          int32_t nStride, int32_t nRadius) override;

    // One 8-bit sample a pixel.
    HRESULT BlurAlpha(const uint8_t* pInput, uint8_t* pOutput, int32_t nWidth, int32_t nHeight,
                      int32_t nStride, int32_t nRadius) override;

    // Blurs the colours of a picture and leaves the output's alpha.
    // With a cache, the picture comes in bands: pInput is the first row of a band inside the whole picture,
    // nHeight the band's height (more than twice the radius). Width, strides and radius
    // stay the same for all bands. E_FAIL when the cache does not hold the sums of the band above.
    HRESULT BlurARGB(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth, int32_t nHeight,
                     int32_t nInStride, int32_t nOutStride, int32_t nRadius, SubSumCache* pCache = nullptr,
                     CacheMode eMode = CacheMode::WholeImage);
};

}  // namespace pixora
