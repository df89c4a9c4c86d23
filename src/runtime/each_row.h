#pragma once

#include "runtime/region_kernel.h"

namespace pixora {

// Calls work(y) for each row of the rectangle, on all workers. For copying and filling, which need no form of
// their own for each instruction set.
template <class Work>
HRESULT ForEachRow(const MVRECT& rect, Work work) {
    const auto rows = [&](const RegionPart& part) {
        for (int32_t y = part.source.top; y < part.source.bottom; ++y) work(y);
        return S_OK;
    };
    return RunRegion(rect, rect, Split::Rows, 0, rows);
}

// Calls work(band, index) for those of `count` bands of rows that are not empty, and answers the first
// failure. For work that keeps something from row to row.
template <class Work>
HRESULT ForEachBand(const MVRECT& rect, int32_t count, Work work) {
    return RunParts(count, [&](int32_t index) -> HRESULT {
        const MVRECT band = SplitRows(rect, index, count);
        return band.IsEmpty() ? S_OK : work(band, index);
    });
}

}  // namespace pixora
