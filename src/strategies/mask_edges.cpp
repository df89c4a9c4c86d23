/*
 * Replaces a mask by a grown, shrunk or blurred one of the same size. The filter reads the old
 * mask and writes into a new buffer, which is then moved into the caller's mask.
 */
#include "strategies/mask_edges.h"

#include <utility>

#include "runtime/check.h"
#include "strategies/box_blur.h"
#include "strategies/mask_morphology.h"

namespace pixora {
namespace {

// Both strategies know one stride for input and output, which a mask of its own has.
template <class Filter>
HRESULT Replace(OwnedMask& mask, Filter filter) {
    OwnedMask result;
    CHECK_HR(CreateScratchBuffer(mask.nWidth, mask.nHeight, 1, result));
    CHECK_HR(filter(result.pBuffer));
    // Only after the filter has succeeded, so a failure leaves the old mask in place. The filter
    // reads that mask until then.
    mask = std::move(result);
    return S_OK;
}

}  // namespace

HRESULT GrowMask(OwnedMask& mask, int32_t nRadius) {
    if (nRadius == 0) return S_OK;
    return Replace(mask, [&](uint8_t* pGrown) {
        return CMaskMorphStrategy().Morph(mask.pBuffer, pGrown, mask.nWidth, mask.nHeight, mask.nStride,
                                          nRadius, {});
    });
}

HRESULT FeatherMask(OwnedMask& mask, int32_t nRadius) {
    if (nRadius == 0) return S_OK;
    return Replace(mask, [&](uint8_t* pSoft) {
        return CFastBlurStrategy().BlurAlpha(mask.pBuffer, pSoft, mask.nWidth, mask.nHeight, mask.nStride,
                                             nRadius);
    });
}

}  // namespace pixora
