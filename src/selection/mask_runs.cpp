/*
 * Turns a mask into horizontal runs and back, and tests points against runs. Both conversions work
 * band by band through ForEachBand; runs hold places in the picture, so the corner of the
 * rectangle is added when encoding and subtracted when drawing.
 */
#include "selection/mask_runs.h"

#include <algorithm>

#include "runtime/check.h"
#include "runtime/each_row.h"
#include "runtime/rect.h"

namespace pixora {
namespace {

HRESULT EncodeRow(const uint8_t* row, const MVRECT& rect, int32_t y, std::vector<MaskRun>& runs) {
    const int32_t width = rect.Width();
    // Skips zeros to the start of a run, then looks for the next zero or the end of the row. The
    // samples 0 5 9 0 7 with rect.left 10 give a run at 11 of length 2 and one at 14 of length 1.
    for (int32_t x = 0; (x = EndOfValue(row, x, width, 0)) < width;) {
        const int32_t end = FindValue(row, x, width, 0);
        // The length needs its own check: a run from 0 to 32767 has places that fit, but its
        // length of 32768 doesn't.
        if (std::min(rect.left + x, y) < 0 || std::max({rect.left + end - 1, y, end - x}) > INT16_MAX)
            return E_INVALIDARG;
        runs.push_back(
            {static_cast<int16_t>(rect.left + x), static_cast<int16_t>(y), static_cast<int16_t>(end - x)});
        x = end;
    }
    return S_OK;
}

}  // namespace

HRESULT EncodeMaskRuns(ConstMaskPlane mask, const MVRECT& rect, std::vector<MaskRun>& runs) {
    const int32_t count = RegionPartCount();
    // Each band writes to a list of its own, so bands share no list. Joining them by index keeps
    // the rows ascending, as IsPointInMaskRuns needs.
    std::vector<std::vector<MaskRun>> bands(count);
    const auto encodeBand = [&](const MVRECT& band, int32_t index) -> HRESULT {
        for (int32_t y = band.top; y < band.bottom; ++y)
            CHECK_HR(EncodeRow(mask.Row(y), rect, rect.top + y, bands[index]));
        return S_OK;
    };
    CHECK_HR(ForEachBand(mask.Rect(), count, encodeBand));
    std::vector<MaskRun> all;
    for (const auto& band : bands) all.insert(all.end(), band.begin(), band.end());
    runs = std::move(all);
    return S_OK;
}

HRESULT DecodeMaskRuns(std::span<const MaskRun> runs, MaskPlane mask, const MVRECT& rect, bool bInvert) {
    // Cuts the list at the first misplaced run. The runs before it are still drawn, although the
    // answer is then E_FAIL.
    const std::span drawn(runs.begin(), std::ranges::find_if(runs, IsMisplaced));
    const uint8_t paint = bInvert ? 0 : 255;
    const int32_t count = RegionWorkerCount();  // runs come in any order, so each band looks at all
    const auto drawBand = [&](const MVRECT& band, int32_t) {
        for (int32_t y = band.top; y < band.bottom; ++y)
            std::fill_n(mask.Row(y - rect.top), mask.width, static_cast<uint8_t>(~paint));
        for (const MaskRun& run : drawn) {
            if (run.y < band.top || run.y >= band.bottom) continue;
            // Clips in picture coordinates: with a band from x 10 on, a run at 8 of length 5
            // leaves 10 to 12, drawn from mask column 0 if rect.left is 10.
            const MVRECT part = Intersection(band, RectOf(run));
            if (!part.IsEmpty())
                std::fill_n(mask.At(part.left - rect.left, run.y - rect.top), part.Width(), paint);
        }
        return S_OK;
    };
    CHECK_HR(ForEachBand(rect, count, drawBand));
    return drawn.size() == runs.size() ? S_OK : E_FAIL;
}

HRESULT IsPointInMaskRuns(std::span<const MaskRun> runs, int32_t x, int32_t y, uint8_t& bInside) {
    if (runs.empty()) return E_FAIL;
    // A binary search for the runs of row y, which is why the rows must ascend. Within a row the
    // order doesn't matter.
    const auto row =
        std::ranges::equal_range(runs, y, {}, [](const MaskRun& run) -> int32_t { return run.y; });
    bInside =
        std::ranges::any_of(row, [x](const MaskRun& run) { return run.x <= x && x < run.x + run.length; });
    return S_OK;
}

std::span<const MaskRun> RunsOfHost(const MaskRun* pRuns, int32_t nCount) {
    // The terminator is optional: without it the view ends after nCount runs, and a negative count
    // gives an empty one.
    return {pRuns, std::find(pRuns, pRuns + std::max(nCount, 0), MaskRun{-1, -1, -1})};
}

}  // namespace pixora
