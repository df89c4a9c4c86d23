// Proposes a source for a spot: the place nearby whose colours and contrasts are most like those around it.
#pragma once

#include "retouch/spot.h"

namespace pixora {

// The part of the picture that the search looks at; all zero where there is none.
MVRECT SpotSettingToDetectRegion(int32_t nWidth, int32_t nHeight, const CSpotRemoveSetting& spot);

// Writes nSrcX and nSrcY; places count in pixels of the buffer. It tries those two to three outer radii away
// whose square lies in the buffer, a quarter of a radius apart and closer around the best. Only where there
// is none may the source overlap the spot, and without any room it is the spot itself. E_FAIL for an outer
// radius below 1, E_INVALIDARG for one above 4096, E_OUTOFMEMORY; then the setting stays.
HRESULT DetectSpot(const PixelBuffer& picture, CSpotRemoveSetting& spot);

}  // namespace pixora
