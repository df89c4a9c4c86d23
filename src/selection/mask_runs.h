// A selection travels as its path: the horizontal runs of its samples above 0, row after row. A mask shows
// `rect` of the picture and has its size.
#pragma once

#include <span>
#include <vector>

#include "pixora/masks.h"
#include "strategies/mask_plane.h"

namespace pixora {

// E_INVALIDARG where a run would leave 0..32767. A failure leaves the runs as they were.
HRESULT EncodeMaskRuns(ConstMaskPlane mask, const MVRECT& rect, std::vector<MaskRun>& runs);

// Writes all samples: 255 on the runs and 0 beside them, or inverted. E_FAIL for a run at a negative place,
// behind which nothing is drawn.
HRESULT DecodeMaskRuns(std::span<const MaskRun> runs, MaskPlane mask, const MVRECT& rect, bool bInvert);

// The rows of the runs must ascend. E_FAIL without runs.
HRESULT IsPointInMaskRuns(std::span<const MaskRun> runs, int32_t x, int32_t y, uint8_t& bInside);

// The runs of a host's array that stand before its terminator.
std::span<const MaskRun> RunsOfHost(const MaskRun* pRuns, int32_t nCount);

constexpr bool IsMisplaced(const MaskRun& run) {
    return run.x < 0 || run.y < 0;
}

constexpr MVRECT RectOf(const MaskRun& run) {
    return {run.x, run.y, run.x + run.length, run.y + 1};
}

constexpr bool operator==(const MaskRun& a, const MaskRun& b) {
    return a.x == b.x && a.y == b.y && a.length == b.length;
}

}  // namespace pixora
