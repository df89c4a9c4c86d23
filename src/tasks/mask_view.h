// How engines read masks, so that a small mask on a large picture costs little.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "pixel/pixel_buffer.h"
#include "pixora/image.h"
#include "pixora/result.h"

namespace pixora {

// Calls work(plane) with the samples of a mask: a Plane<uint8_t> or a Plane<uint16_t>.
template <class Work>
auto WithSamples(const BufferData& mask, Work work) {
    const auto stride = static_cast<size_t>(mask.nStride);
    if (mask.ePixelFormat == PF_GRAY8) return work(Plane{mask.pBuffer, mask.nWidth, mask.nHeight, stride});
    return work(Plane{reinterpret_cast<uint16_t*>(mask.pBuffer), mask.nWidth, mask.nHeight, stride / 2});
}

// Which tiles of a mask hold a sample above 0.
class MaskCover {
public:
    static constexpr int32_t kTile = 32;  // pixels a side

    // Looks at the samples of the rectangle, which are all that changed since the last call; at all samples
    // of a mask of another size.
    HRESULT Update(const BufferData& mask, MVRECT rectChanged);

    bool MayCover(int32_t x, int32_t y, int32_t count) const {
        const int32_t row = y / kTile;
        if (x >= m_spans[row].right || x + count <= m_spans[row].left) return false;
        const uint8_t* tiles = m_tiles.data() + static_cast<size_t>(row) * m_nColumns;
        for (int32_t i = x / kTile; i <= (x + count - 1) / kTile; ++i) {
            if (tiles[i]) return true;
        }
        return false;
    }

    bool IsEmpty() const {
        return std::ranges::none_of(m_spans, [](const Span& span) { return span.left < span.right; });
    }

    // Appends the rows of covered tiles, cut to `area` and counted from its corner.
    void AppendTileRows(const MVRECT& area, std::vector<MVRECT>& tileRows) const;

private:
    // In pixels, from the first covered tile of a row to the end of its last.
    struct Span {
        int32_t left, right;
    };

    int32_t m_nWidth = 0;
    int32_t m_nHeight = 0;
    int32_t m_nColumns = 0;
    std::vector<uint8_t> m_tiles;
    std::vector<Span> m_spans;  // with many small masks, most questions end here
};

// A mask of 8 or 16 bits that gives its whole amount at nChannelBoundary. One without samples covers nothing.
// It only looks at the samples, and at their cover where somebody keeps one. Its fields are those of
// the samples, which may be fewer or more than it shows.
class MaskView : public BufferData {
public:
    MaskView(const BufferData& mask = {}, const MaskCover* pCover = nullptr)
        : BufferData(mask), m_pCover(pCover), m_shown(0, 0, mask.nWidth, mask.nHeight) {}

    MVRECT Rect() const { return {0, 0, m_shown.Width(), m_shown.Height()}; }

    // The same samples, seen through a rectangle. Beside them the mask is 0.
    MaskView Sub(const MVRECT& rect) const;

    // False: the `count` samples from (x, y) on are all 0. Reads none of them.
    bool MayCover(int32_t x, int32_t y, int32_t count) const {
        const Held held(*this, x, y, count);
        return held.count > 0 && (!m_pCover || m_pCover->MayCover(held.x, held.y, held.count));
    }

    // Gives `count` samples from (x, y) on, none above the maximum. False: they are all 0, and `samples` may
    // not have been written. Compiled with the kernel that calls it, for its instruction set.
    template <class T>
    [[gnu::always_inline]] bool ReadStrip(int32_t x, int32_t y, int32_t count, T* __restrict samples) const {
        if (!MayCover(x, y, count)) return false;
        const Held held(*this, x, y, count);
        if (held.count < count) std::fill_n(samples, count, T{0});
        const uint8_t* row = pBuffer + static_cast<ptrdiff_t>(nStride) * held.y;
        T* const first = samples + held.nSkipped;
        return ePixelFormat == PF_GRAY8
                   ? Read(row + held.x, held.count, first)
                   : Read(reinterpret_cast<const uint16_t*>(row) + held.x, held.count, first);
    }

private:
    // The part of a run for which there are samples, and its place among them.
    struct Held {
        int32_t x, y, nSkipped, count;

        [[gnu::always_inline]] Held(const MaskView& mask, int32_t nFirst, int32_t nRow, int32_t nCount)
            : x(std::max(mask.m_shown.left + nFirst, 0)),
              y(mask.m_shown.top + nRow),
              nSkipped(x - mask.m_shown.left - nFirst),
              count(y < 0 || y >= mask.nHeight ? 0 : std::min(nCount - nSkipped, mask.nWidth - x)) {}
    };

    template <class Sample, class T>
    [[gnu::always_inline]] bool Read(const Sample* from, int32_t count, T* __restrict samples) const {
        const auto maximum = static_cast<Sample>(std::min(nChannelBoundary, (1 << 8 * sizeof(Sample)) - 1));
        Sample any = 0;
        for (int32_t i = 0; i < count; ++i) {
            any |= from[i];
            samples[i] = static_cast<T>(from[i] < maximum ? from[i] : maximum);
        }
        return any != 0;
    }

    friend HRESULT FindMaskBoxes(std::span<const MaskView>, int32_t, std::vector<MVRECT>&);

    const MaskCover* m_pCover;
    MVRECT m_shown;  // counted from the first sample
};

// E_INVALIDARG for a mask of another depth than 8 or 16 bits, without a maximum, or smaller than the picture.
// One without samples passes.
HRESULT CheckMask(const MaskView& mask, const PixelBuffer& picture);

// Boxes of tiles that hold all samples above 0 of the masks. They are cut to what the masks show, so one may
// hold no such sample, and split wherever a band of empty tiles wider than nGap runs through, so any two lie
// more than nGap apart.
HRESULT FindMaskBoxes(std::span<const MaskView> masks, int32_t nGap, std::vector<MVRECT>& boxes);

}  // namespace pixora
