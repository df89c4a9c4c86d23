#include "wavelet_shrink.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numeric>
#include <span>
#include <vector>

#include "pixel/pixel_words.h"
#include "runtime/check.h"
#include "runtime/rect.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

// The turn from R, G, B to Y, U, V keeps lengths, and so the strength of noise.
constexpr float kToY = 0.57735027f, kToU = 0.70710678f, kToV = 0.40824829f;
constexpr float kTapWeight = 16;  // of (1, 2, 1) in both directions

// Of a band d with local energy e, d * share * threshold / max(e, threshold) is removed.
struct Shrinkage {
    float threshold = 0;
    float share = 0;
};

struct RowLoops {
    using Split = void(const uint16_t*, float*, float*, float*, int32_t);
    using Sum = void(const float*, const float*, const float*, float*, int32_t);

    Split *splitLuminance, *splitAll;
    void (*join)(const uint16_t*, const float*, const float*, const float*, uint16_t*, int32_t);
    Sum *sumDown, *sumSquaresDown;
    void (*takeBand)(const float*, int32_t, const float*, float*, float*, int32_t);
    void (*shrink)(const float*, int32_t, const float*, Shrinkage, float*, int32_t);
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "wavelet_shrink.inl"
#include "runtime/instruction_sets.inl"

namespace pixora::companions {
namespace {

constexpr int32_t kLuminanceLevels = 4, kColourLevels = 5;

// The deviation of white noise in each band, as a share of its deviation in the picture.
constexpr float kBandNoise[kColourLevels] = {0.8004f, 0.2729f, 0.1198f, 0.0578f, 0.0286f};
constexpr float kNoiseOfAmount = 0.256f;  // a thousandth of the roots' range

constexpr int32_t Step(int32_t level) {
    return 1 << level;
}
// How far from a pixel the band of a level reads, and how far its energy does.
constexpr int32_t BandReach(int32_t level) {
    return 2 * Step(level) - 1;
}
constexpr int32_t EnergyReach(int32_t level) {
    return BandReach(level) + Step(level);
}

// A row of a tile with room for its margins. Its first pixel begins a cache line.
constexpr int32_t kTileWidth = 512, kRowMargin = 64;
static_assert(kRowMargin >= EnergyReach(kColourLevels - 1) + 1);
struct alignas(64) Row {
    float values[kRowMargin + kTileWidth + kRowMargin];
};

// The latest rows of a plane, found by their place in the picture.
class Ring {
public:
    Ring() = default;
    Ring(int32_t nRows, int32_t nLeft)
        : m_pRows(std::make_unique_for_overwrite<Row[]>(nRows)), m_nRows(nRows), m_nLeft(nLeft) {}

    float* At(int32_t x, int32_t y) const { return m_pRows[y % m_nRows].values + (kRowMargin + x - m_nLeft); }

private:
    std::unique_ptr<Row[]> m_pRows;
    int32_t m_nRows = 0;
    int32_t m_nLeft = 0;
};

// A rectangle that is made in one sweep from top to bottom.
struct Tile {
    const PictureRows& picture;
    MVRECT rect;
    const RowLoops& loops = INSTRUCTION_SETS(Loops)::Choose()();

    MVRECT Grown(int32_t margin) const {
        return GrowWithin(rect, margin, {0, 0, picture.width, picture.height});
    }
};

bool HasRow(const MVRECT& area, int32_t y) {
    return y >= area.top && y < area.bottom;
}

// The first half of a smoothing: sums down the columns of a tile and `margin` more, and of one step more to
// both sides. Taps outside the picture read its border.
class ColumnSums {
public:
    explicit ColumnSums(const Tile& tile) : m_tile(tile), m_sums(1, tile.rect.left) {}

    const float* Of(RowLoops::Sum* sum, const Ring& plane, int32_t y, int32_t step, int32_t margin) const {
        const MVRECT read = m_tile.Grown(margin + step), wanted = m_tile.Grown(margin);
        const int32_t above = std::max(y - step, 0), below = std::min(y + step, m_tile.picture.height - 1);
        float* const first = m_sums.At(read.left, 0);
        float* const end = first + read.Width();
        sum(plane.At(read.left, above), plane.At(read.left, y), plane.At(read.left, below), first,
            read.Width());
        std::fill(m_sums.At(wanted.left - step, 0), first, first[0]);
        std::fill(end, m_sums.At(wanted.right + step, 0), end[-1]);
        return m_sums.At(wanted.left, 0);
    }

private:
    const Tile& m_tile;
    Ring m_sums;
};

// Rows of Y, U or V go in at the top of a chain of levels, and what is to be removed from them comes out
// some rows later. Each level keeps only the rows that it will read again, so all stays in the cache.
class PlaneSweep {
public:
    // Without levels nothing is removed.
    PlaneSweep(const Tile& tile, std::span<const Shrinkage> levels, int32_t nDelay)
        : m_tile(tile),
          m_levels(levels),
          m_sums(tile),
          m_removed(levels.empty() ? 1 : nDelay + 1, tile.rect.left) {
        for (int32_t level = 0; level <= Levels(); ++level) {
            const int32_t nRows = level < Levels() ? 2 * Step(level) + 1 : 1;
            m_planes[level] = Ring(nRows, tile.rect.left);
            if (level < Levels()) m_bands[level] = Ring(nRows, tile.rect.left);
        }
        std::fill_n(Removed(0), tile.rect.Width(), 0.0f);
    }

    float* Input(int32_t x, int32_t y) const { return m_planes[0].At(x, y); }
    float* Removed(int32_t y) const { return m_removed.At(m_tile.rect.left, y); }

    // Does all that has become possible with this row of the input, which may lie outside the picture.
    void Advance(int32_t inputRow) const {
        for (int32_t level = 0; level < Levels(); ++level) {
            TakeBand(level, inputRow - BandReach(level));
            Shrink(level, inputRow - EnergyReach(level));
        }
    }

private:
    int32_t Levels() const { return static_cast<int32_t>(m_levels.size()); }

    void TakeBand(int32_t level, int32_t y) const {
        const int32_t margin = EnergyReach(Levels() - 1) - BandReach(level);
        const MVRECT area = m_tile.Grown(margin);
        if (!HasRow(area, y)) return;
        const float* sums = m_sums.Of(m_tile.loops.sumDown, m_planes[level], y, Step(level), margin);
        m_tile.loops.takeBand(sums, Step(level), m_planes[level].At(area.left, y),
                              m_planes[level + 1].At(area.left, y), m_bands[level].At(area.left, y),
                              area.Width());
    }

    void Shrink(int32_t level, int32_t y) const {
        const MVRECT& rect = m_tile.rect;
        if (!HasRow(rect, y)) return;
        if (level == 0) std::fill_n(Removed(y), rect.Width(), 0.0f);
        const float* sums = m_sums.Of(m_tile.loops.sumSquaresDown, m_bands[level], y, Step(level), 0);
        m_tile.loops.shrink(sums, Step(level), m_bands[level].At(rect.left, y), m_levels[level], Removed(y),
                            rect.Width());
    }

    const Tile& m_tile;
    const std::span<const Shrinkage> m_levels;
    const ColumnSums m_sums;
    const Ring m_removed;
    Ring m_planes[kColourLevels + 1];  // what each level reads
    Ring m_bands[kColourLevels];
};

// No levels for an amount of 0.
std::vector<Shrinkage> MakeLevels(int32_t nLevels, float fAmount, int32_t nKeepFinest, int32_t nKeepOthers) {
    constexpr float kLeastThreshold = 1e-20f;  // a flat area must not divide 0 by 0
    std::vector<Shrinkage> levels;
    for (int32_t level = 0; fAmount > 0 && level < nLevels; ++level) {
        const float noise = kNoiseOfAmount * fAmount * kBandNoise[level];
        levels.push_back({std::max(2 * noise * noise, kLeastThreshold),
                          1 - static_cast<float>(level == 0 ? nKeepFinest : nKeepOthers) / 200});
    }
    return levels;
}

// `result` begins at the tile's corner.
void DenoiseTile(const Tile& tile, std::span<const Shrinkage> luminance, std::span<const Shrinkage> colour,
                 const PictureRows& result) {
    const int32_t reach = EnergyReach((colour.empty() ? kLuminanceLevels : kColourLevels) - 1);
    const PlaneSweep y(tile, luminance, reach), u(tile, colour, reach), v(tile, colour, reach);
    const auto split = colour.empty() ? tile.loops.splitLuminance : tile.loops.splitAll;
    const MVRECT read = tile.Grown(reach);
    const MVRECT& rect = tile.rect;
    for (int32_t row = read.top; row < rect.bottom + reach; ++row) {
        if (HasRow(read, row)) {
            split(tile.picture.At(read.left, row), y.Input(read.left, row), u.Input(read.left, row),
                  v.Input(read.left, row), read.Width());
        }
        for (const PlaneSweep* pPlane : {&y, &u, &v}) pPlane->Advance(row);
        if (const int32_t done = row - reach; HasRow(rect, done)) {
            tile.loops.join(tile.picture.At(rect.left, done), y.Removed(done), u.Removed(done),
                            v.Removed(done), result.At(0, done - rect.top), rect.Width());
        }
    }
}

constexpr int32_t DivideUp(int32_t total, int32_t each) {
    return (total + each - 1) / each;
}

// How often each amount would be the answer if one value of the finest band were the median.
using AmountCounts = std::array<int64_t, 101>;

// Counts the finest bands of Y, U and V in a tile of one row.
void CountAmounts(const Tile& tile, AmountCounts& luminance, AmountCounts& colour) {
    constexpr float kMedianOfNormal = 0.6745f;  // of the absolute values of noise with deviation 1
    constexpr float kToAmount = 1 / (kMedianOfNormal * kBandNoise[0] * kNoiseOfAmount);
    const MVRECT read = tile.Grown(1);
    const int32_t left = tile.rect.left, row = tile.rect.top;
    const Ring planes[] = {{3, left}, {3, left}, {3, left}};
    for (int32_t y = read.top; y < read.bottom; ++y) {
        tile.loops.splitAll(tile.picture.At(read.left, y), planes[0].At(read.left, y),
                            planes[1].At(read.left, y), planes[2].At(read.left, y), read.Width());
    }
    const ColumnSums sums(tile);
    for (const Ring& plane : planes) {
        float smooth[kTileWidth], band[kTileWidth];
        tile.loops.takeBand(sums.Of(tile.loops.sumDown, plane, row, 1, 0), 1, plane.At(left, row), smooth,
                            band, tile.rect.Width());
        AmountCounts& counts = &plane == planes ? luminance : colour;
        for (int32_t i = 0; i < tile.rect.Width(); ++i)
            ++counts[std::min(static_cast<int32_t>(std::abs(band[i]) * kToAmount + 0.5f), 100)];
    }
}

int32_t Median(std::span<const AmountCounts> parts) {
    AmountCounts upTo{};
    for (const AmountCounts& counts : parts) std::ranges::transform(upTo, counts, upTo.begin(), std::plus());
    std::partial_sum(upTo.begin(), upTo.end(), upTo.begin());
    return static_cast<int32_t>(std::ranges::upper_bound(upTo, upTo.back() / 2) - upTo.begin());
}

}  // namespace

HRESULT RemoveNoise(const PictureRows& picture, const MVRECT& rect, const DenoiseValues& values, float fRatio,
                    const PictureRows& result) {
    const auto luminance =
        MakeLevels(kLuminanceLevels, values.nLAmount * fRatio, values.nLDetail, values.nLThird);
    const auto colour = MakeLevels(kColourLevels, values.nCAmount * fRatio, values.nCDetail, values.nCDetail);

    // Each cut costs its margins, so tiles are as high as still leaves every worker a few.
    constexpr int32_t kLeastHeight = 128, kTilesPerWorker = 2;
    const int32_t nWorkers = RegionWorkerCount();
    const int32_t nAcross = DivideUp(rect.Width(), kTileWidth);
    const int32_t nDown = std::min(nWorkers > 1 ? DivideUp(kTilesPerWorker * nWorkers, nAcross) : 1,
                                   std::max(rect.Height() / kLeastHeight, 1));
    const int32_t nWidth = DivideUp(rect.Width(), nAcross);
    return RunParts(nAcross * nDown, [&](int32_t index) {
        MVRECT part = SplitRows(rect, index / nAcross, nDown);
        part.left += index % nAcross * nWidth;
        part.right = std::min(part.left + nWidth, rect.right);
        PictureRows corner = result;
        corner.pFirst = reinterpret_cast<uint8_t*>(result.At(part.left - rect.left, part.top - rect.top));
        DenoiseTile({picture, part}, luminance, colour, corner);
        return S_OK;
    });
}

HRESULT MeasureNoise(const PictureRows& picture, DenoiseValues& values) {
    constexpr int32_t kEnoughPixels = 1 << 20;
    const int32_t nRows = std::clamp(kEnoughPixels / picture.width, 1, picture.height);
    const int32_t nParts = RegionPartCount();
    std::vector<AmountCounts> luminance(nParts), colour(nParts);
    CHECK_HR(RunParts(nParts, [&](int32_t part) {
        for (int32_t index = part; index < nRows; index += nParts) {
            const auto y = static_cast<int32_t>((2 * int64_t{index} + 1) * picture.height / (2 * nRows));
            for (int32_t x = 0; x < picture.width; x += kTileWidth) {
                const MVRECT rect{x, y, std::min(x + kTileWidth, picture.width), y + 1};
                CountAmounts({picture, rect}, luminance[part], colour[part]);
            }
        }
        return S_OK;
    }));
    values = {.nLAmount = Median(luminance), .nCAmount = Median(colour)};
    return S_OK;
}

}  // namespace pixora::companions
