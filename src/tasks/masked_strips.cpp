/*
 * Holds the steps that engines share before they change pixels through masks: checks of the input,
 * the rounding of shares, and the search for what a blur has to touch. MaskAmounts keeps a view
 * and a term for each amount, and each term holds the MaskShare that turns a sample into its part.
 */
#include "tasks/masked_strips.h"

#include "runtime/check.h"
#include "runtime/rect.h"

namespace pixora {

HRESULT CheckMasks(std::span<const MaskView> masks, size_t nEntries, const PixelBuffer& picture) {
    if (masks.empty() || masks.size() != nEntries) return E_INVALIDARG;
    for (const MaskView& mask : masks) CHECK_HR(CheckMask(mask, picture));
    return S_OK;
}

HRESULT NeedsWorkingSpace(const PixelBuffer& picture) {
    if (picture.eColorSpace == ROMMRGB_SPACE) return S_OK;
    return picture.eColorSpace == SRGB_SPACE ? E_NOTIMPL : E_FAIL;
}

// The surplus keeps whole quotients from coming out a trifle too small, and is too little to lift any other.
MaskShare::MaskShare(const MaskView& mask, ShareRounding eRounding, bool bNegative)
    : m_dPerMaximum((1 + 0x1p-45) / std::max(mask.nChannelBoundary, 1)) {
    if (eRounding == ShareRounding::None) return;
    const int32_t half = mask.nChannelBoundary - mask.nChannelBoundary / 2;
    m_dOffset = half;
    if (bNegative && eRounding == ShareRounding::AwayFromZero) m_dOffset = -half;
    // The cast in Of cuts towards zero, so this shifts negative shares to round down. With a
    // maximum of 255 the offset is 128 - 254 = -126, and -100 at a full sample gives -25626 / 255,
    // cut to -100.
    if (bNegative && eRounding == ShareRounding::Down) m_dOffset -= mask.nChannelBoundary - 1;
}

// Sum reads both vectors by one index, so they must grow together.
void MaskAmounts::Add(const MaskView& mask, int32_t nAmount, ShareRounding eRounding) {
    if (nAmount == 0) return;
    m_masks.push_back(mask);
    m_terms.push_back({static_cast<double>(nAmount), MaskShare(mask, eRounding, nAmount < 0)});
}

MaskAmounts MaskAmounts::Sub(const MVRECT& rect) const {
    MaskAmounts sub = *this;
    for (MaskView& mask : sub.m_masks) mask = mask.Sub(rect);
    return sub;
}

HRESULT FindBlurBoxes(std::span<const MaskView> masks, const BlockWithMargin& block, int32_t nMargin,
                      std::vector<BlurBox>& boxes) {
    std::vector<MaskView> wanted;
    for (const MaskView& mask : masks) wanted.push_back(mask.Sub(block.wanted));
    std::vector<MVRECT> covered;
    // With the margin as gap, boxes lie further apart than a margin reaches. They are counted from
    // the corner of the wanted part.
    CHECK_HR(FindMaskBoxes(wanted, nMargin, covered));
    boxes.clear();
    for (const MVRECT& rect : covered) {
        const MVRECT box = Moved(rect, block.wanted.left, block.wanted.top);
        boxes.push_back({box, GrowWithin(box, nMargin, block.pixels.Rect())});
    }
    return S_OK;
}

}  // namespace pixora
