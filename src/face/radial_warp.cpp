/*
 * Shifts pixels along lines through a centre, each by its own weight times a common factor. The
 * arguments are checked and packed into one record, which a kernel then works through by rows.
 */
#include "face/radial_warp.h"

#include <algorithm>
#include <cstring>

#include "pixel/interpolate.h"

namespace pixora {
namespace {

struct RadialWarp {
    MVRECT area;  // in the picture
    MVRECT rect;  // of the weights, in the area
    Plane<const uint16_t> weights;
    float fCenterX, fCenterY, fFactor;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "face/radial_warp.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT WarpRadially(const PixelBuffer& in, const PixelBuffer& out, const MVRECT& area,
                     const WarpWeights& weights, int32_t nCenterX, int32_t nCenterY, double dFactor) {
    // Without weights nothing moves: this succeeds and leaves the output untouched.
    if (weights.rect.IsEmpty()) return S_OK;
    if (!Contains(area, weights.rect)) return E_INVALIDARG;
    // The rectangle becomes relative to the area: a left edge of 110 in an area from 100 becomes
    // 10. The centre stays in picture coordinates.
    const RadialWarp warp{area,
                          RelativeTo(weights.rect, area),
                          weights.plane.View(),
                          static_cast<float>(nCenterX),
                          static_cast<float>(nCenterY),
                          static_cast<float>(dFactor)};
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(ReadAlongLines)>::Run(in.View(), out.View(), warp,
                                                                            {warp.rect, warp.rect});
}

}  // namespace pixora
