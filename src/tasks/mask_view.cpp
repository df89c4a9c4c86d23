/*
 * Finds out where masks are above 0, so that work can be limited to those places.
 * MaskCover::Update notes for each tile whether it has such a sample, and AppendTileRows turns
 * runs of covered tiles into rectangles. FindMaskBoxes collects these from several masks and has
 * SplitAtGaps join them into boxes. CheckMask tests that a mask fits its picture.
 */
#include "tasks/mask_view.h"

#include "runtime/check.h"
#include "runtime/rect.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

struct Nothing {};

template <class Sample>
[[gnu::always_inline]] inline bool HasAny(const Sample* samples, int32_t count) {
    Sample any = 0;
    for (int32_t i = 0; i < count; ++i) any |= samples[i];
    return any != 0;
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "tasks/mask_view.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The tiles that a rectangle meets.
MVRECT TilesOf(const MVRECT& rect) {
    constexpr int32_t kTile = MaskCover::kTile;
    if (rect.IsEmpty()) return {};
    // Right and bottom are exclusive: if a tile had 16 pixels, a right edge of 32 would give 2
    // tiles and 33 would give 3. Coordinates must not be negative, as the division rounds towards
    // zero.
    return {rect.left / kTile, rect.top / kTile, (rect.right - 1) / kTile + 1, (rect.bottom - 1) / kTile + 1};
}

// Cuts at the empty bands of one direction, then each piece at those of the other, until none is left.
void SplitAtGaps(std::span<MVRECT> tileRows, int32_t nGap, bool bRows, bool bOtherIsWhole,
                 std::vector<MVRECT>& boxes) {
    const auto begin = bRows ? &MVRECT::top : &MVRECT::left, end = bRows ? &MVRECT::bottom : &MVRECT::right;
    std::ranges::sort(tileRows, {}, begin);
    for (size_t first = 0, next = 0; first < tileRows.size(); first = next) {
        MVRECT box = tileRows[first];
        // With a gap of 10, pieces at 0 to 16 and 20 to 32 join, but one from 48 starts a new box,
        // as 48 - 32 is more than 10. The first piece always passes, since nGap is not negative,
        // so the outer loop moves on.
        while (next < tileRows.size() && tileRows[next].*begin - box.*end <= nGap)
            box = Union(box, tileRows[next++]);
        // A box is done once neither direction cuts it. The first call passes false, so that both
        // are tried.
        if (bOtherIsWhole && next - first == tileRows.size()) {
            boxes.push_back(box);
        } else {
            SplitAtGaps(tileRows.subspan(first, next - first), nGap, !bRows, true, boxes);
        }
    }
}

}  // namespace

HRESULT MaskCover::Update(const BufferData& mask, MVRECT rectChanged) {
    const MVRECT whole{0, 0, mask.nWidth, mask.nHeight}, all = TilesOf(whole);
    if (mask.nWidth != m_nWidth || mask.nHeight != m_nHeight) {
        m_tiles.resize(static_cast<size_t>(all.right) * all.bottom);
        m_spans.resize(all.bottom);
        m_nWidth = mask.nWidth;
        m_nHeight = mask.nHeight;
        m_nColumns = all.right;
        // A new size makes all old tiles meaningless. A fresh cover therefore sees the whole mask
        // even if the caller passes an empty rectangle.
        rectChanged = whole;
    }
    const Plane<uint8_t> tiles{m_tiles.data(), all.right, all.bottom, static_cast<size_t>(m_nColumns)};
    const MVRECT changed = TilesOf(rectChanged);
    const HRESULT hr = WithSamples(mask, [&]<class Sample>(Plane<Sample> samples) {
        using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(FindCoveredTiles<Sample>)>;
        return Kernel::Run(samples, tiles, {}, {changed, changed});
    });
    // The span is taken over the full row, since tiles outside the changed ones still count. A row
    // without covered tiles gets an empty span.
    for (int32_t row = changed.top; row < changed.bottom; ++row) {
        const uint8_t* covered = tiles.Row(row);
        int32_t first = 0, end = m_nColumns;
        while (end > 0 && !covered[end - 1]) --end;
        while (first < end && !covered[first]) ++first;
        m_spans[row] = {first * kTile, end == m_nColumns ? m_nWidth : end * kTile};
    }
    return hr;
}

void MaskCover::AppendTileRows(const MVRECT& area, std::vector<MVRECT>& tileRows) const {
    const MVRECT known = Intersection(area, {0, 0, m_nWidth, m_nHeight}), tiles = TilesOf(known);
    for (int32_t row = tiles.top; row < tiles.bottom; ++row) {
        const uint8_t* covered = m_tiles.data() + static_cast<size_t>(row) * m_nColumns;
        for (int32_t column = tiles.left; column < tiles.right; ++column) {
            const int64_t first = column;
            while (column < tiles.right && covered[column]) ++column;
            if (column == first) continue;
            const int64_t top = int64_t{row} * kTile;
            // Tiles at the border are cut to the part that is asked for and has samples.
            const MVRECT tileRow =
                PartWithin(known, first * kTile, top, int64_t{column} * kTile, top + kTile);
            // Relative to the area, so masks with different boxes can be joined. For an area that
            // starts at -200, a run from sample 0 comes out at 200.
            tileRows.push_back(RelativeTo(tileRow, area));
        }
    }
}

MaskView MaskView::Sub(const MVRECT& rect) const {
    MaskView sub = *this;
    // The rectangle counts from the part shown so far: 20 to 50 within a view that starts at 100
    // becomes 120 to 150. Samples and cover are shared, not copied.
    sub.m_shown = Moved(rect, m_shown.left, m_shown.top);
    return sub;
}

HRESULT CheckMask(const MaskView& mask, const PixelBuffer& picture) {
    if (!mask.pBuffer) return S_OK;
    if (mask.ePixelFormat != PF_GRAY8 && mask.ePixelFormat != PF_GRAY16) return E_INVALIDARG;
    if (mask.nChannelBoundary < 1) return E_INVALIDARG;
    if (!Contains(mask.Rect(), picture.Rect())) return E_INVALIDARG;
    const int32_t bytes = PixelLayoutOf(mask.ePixelFormat).BytesPerPixel();
    // For 100 samples of 2 bytes, a stride of 198 is too short, and 201 would put the next row
    // between two samples.
    return mask.nStride / bytes < mask.nWidth || mask.nStride % bytes ? E_INVALIDARG : S_OK;
}

HRESULT FindMaskBoxes(std::span<const MaskView> masks, int32_t nGap, std::vector<MVRECT>& boxes) {
    std::vector<MVRECT> tileRows;
    for (const MaskView& mask : masks) {
        if (!mask.pBuffer) continue;
        MaskCover cover;
        if (!mask.m_pCover) CHECK_HR(cover.Update(mask, {}));
        (mask.m_pCover ? *mask.m_pCover : cover).AppendTileRows(mask.m_shown, tileRows);
    }
    // Cleared only here, so the caller's boxes stay as they were if a cover fails.
    boxes.clear();
    SplitAtGaps(tileRows, std::max(nGap, 0), true, false, boxes);
    return S_OK;
}

}  // namespace pixora
