#include "cosine_shrink.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <utility>
#include <vector>

#include "pixel/pixel_words.h"
#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/rect.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

using companions::GriddedPicture;
using companions::PictureRows;

// From the working space to linear sRGB and back, for red, green and blue.
constexpr float kToRed[] = {2.05627441f, -0.79296875f, -0.263305664f};
constexpr float kToGreen[] = {-0.211914062f, 1.24902344f, -0.037109375f};
constexpr float kToBlue[] = {-0.0152587891f, -0.14050293f, 1.15576172f};
constexpr float kFromSRGB[3][3] = {{0.523013351f, 0.34670178f, 0.130284869f},
                                   {0.0892639938f, 0.862700171f, 0.0480358351f},
                                   {0.0177566039f, 0.109453487f, 0.872789909f}};

// Roots of light above the offset, so that they do not grow too steep next to black.
constexpr float kOffset = 16, kOffsetRoot = 4, kWhiteRoot = 252.0293f;

// The turn from R, G, B to Y, U, V keeps lengths, and so the strength of noise.
constexpr float kToY = 0.57735027f, kToU = 0.70710678f, kToV = 0.40824829f;

constexpr float kNoiseOfAmount = 0.256f;  // a thousandth of the roots' range

constexpr int32_t kTileWidth = 512;
constexpr int32_t kReach = 44;  // how far from a pixel the method reads

// Columns are transformed one register ahead of the blocks, so rows have room for one more.
constexpr int32_t kMostLanes = 16;  // of a register
constexpr int32_t kTileLanes = 160, kLanesInRow = kTileLanes + kMostLanes;
static_assert(kTileWidth + 2 * kReach + 15 <= 4 * kTileLanes);  // a tile's rows begin at every 16th column
constexpr int32_t kCoarseLanes = kTileLanes / 4 + 8 + kMostLanes;
constexpr int32_t kMeasuredLanes = kTileLanes - kMostLanes;

// Blocks begin at every second row and every fourth column, in half of these rows two columns later. Every
// second strip of them is enough for colour, where they then count twice.
constexpr int32_t FirstColumn(int32_t row) {
    return (row ^ row >> 1) & 2;
}
constexpr bool HasColour(int32_t row) {
    return (row & 2) == 0;
}
constexpr int32_t kColourWeight = 2;

// A row of Y, U and V whose columns are dealt out to four phases: lane n of phase p is column 4 n + p.
// Neighbouring lanes then are blocks that begin four columns apart.
template <int32_t kWidth>
struct alignas(64) PhasedRow {
    float at[3][4][kWidth];
};

// One value for every four columns of a row.
struct Quarters {
    float at[3][kLanesInRow];
};

// The latest rows of something, found by their place on the grid.
template <class T, int32_t kRows = 16>
struct Ring {
    T rows[kRows];
    T& operator[](int32_t y) { return rows[y & (kRows - 1)]; }
};

struct LaneSpan {
    int32_t from, to;  // whole registers
};

template <int32_t kWidth>
struct StripMemory {
    alignas(64) float columns[3][8][4][kWidth];  // transformed
    alignas(64) float leftHalves[3][8][4][kWidth];
    alignas(64) float rightHalves[3][8][4][kWidth];
};

struct TileMemory {
    Ring<PhasedRow<kLanesInRow>, 64> roots;
    Ring<PhasedRow<kLanesInRow>> removed;
    Ring<PhasedRow<kCoarseLanes>> means, removedMeans;
    Ring<Quarters> quarters, goneFromMeans, energy;
    float blockMeans[3][kLanesInRow];
    PixelWords pixels[4 * kTileLanes];
    StripMemory<kLanesInRow> fine;
    StripMemory<kCoarseLanes> coarse;
};

// Of a coefficient around which lies the energy z, start - z * fall goes, within 0 and `most`. Both ends are
// given for the coarser coefficients and for the finest, of which one frequency is above 3.
struct Curves {
    float start[2], most[2], fall[64];
    float luminance = 0;  // how much the energy of luminance counts
};

struct Shrinkage {
    Curves luminance, colour;
    bool bColour = false;
    float weight[64];  // of the energy of each coefficient
};

struct NoiseShrinkage {
    Shrinkage fine, coarse;
};

// Coefficients whose two frequencies sum up to a number in a range.
struct NoiseBand {
    int32_t nFirst, nLast, nCount;
};
// Luminance in middle frequencies, colour in low ones, and both in the highest.
constexpr NoiseBand kBands[] = {{4, 6, 18}, {2, 3, 14}, {10, 14, 15}, {10, 14, 30}};
constexpr int32_t kNoiseBands = std::size(kBands);

// The first band again, where blocks next to white count as if that had not cut off half of their noise.
constexpr int32_t kUncut = kNoiseBands;
constexpr float kNextToWhite = 230;  // a root

// How many blocks have noise of each strength, in eighths of an amount.
struct NoiseCounts {
    static constexpr int32_t kMost = 2400;

    void Add(int32_t band, float energy) {
        const float deviation = std::sqrt(energy) * (8 / kNoiseOfAmount);
        ++at[band][static_cast<int32_t>(std::min(deviation, kMost - 0.5f))];
    }

    int32_t at[kNoiseBands + 1][kMost] = {};
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "cosine_blocks.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "cosine_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "cosine_shrink.inl"
#include "runtime/instruction_sets.inl"

namespace pixora::companions {
namespace {

// Above 60 an amount grows faster and reaches 150 at 100, for the most sensitive settings of cameras.
float LuminanceNoise(int32_t nAmount) {
    const float above = std::max(nAmount - 60, 0);
    return kNoiseOfAmount * (nAmount + above * above / 32);
}

int32_t AmountOfNoise(float deviation) {
    const float amount = deviation <= 60 ? deviation : 44 + 16 * std::sqrt(1 + (deviation - 60) / 8);
    return static_cast<int32_t>(std::min(amount + 0.5f, 100.0f));
}

// An amount for colour is measured in the working space, which shows colour noise about half as strong.
constexpr float kColourNoise = 1.9f;

// `nKeepFinest` and `nKeepOthers` say how much stays of the finest and of all other coefficients. All goes
// from energies of up to `fThreshold` variances of the noise, and nothing from those four times as strong.
Curves MakeCurves(float fThreshold, float fNoise, float fLuminanceNoise, int32_t nKeepFinest,
                  int32_t nKeepOthers, int32_t nWeight) {
    constexpr float kRatio = 4, kLuminance = 0.5f;
    constexpr float kLeastNoise = 1e-3f;  // less than the step from one sample to the next
    Curves curves{};
    if (fNoise < kLeastNoise) return curves;
    const float ratio = fNoise / std::max(fNoise, fLuminanceNoise);
    curves.luminance = kLuminance * ratio * ratio;
    for (int32_t i = 0; i < 2; ++i) {
        curves.most[i] = nWeight * (1 - static_cast<float>(i ? nKeepFinest : nKeepOthers) / 200);
        curves.start[i] = curves.most[i] * kRatio / (kRatio - 1);
    }
    for (int32_t k = 0; k < 64; ++k) {
        const int32_t u = k % 8, v = k / 8;
        const int32_t nNeighbours = (u % 7 ? 3 : 2) * (v % 7 ? 3 : 2) - (u < 2 && v < 2);
        curves.fall[k] =
            curves.most[u > 3 || v > 3] / (fThreshold * nNeighbours * (kRatio - 1) * 64 * fNoise * fNoise);
    }
    return curves;
}

NoiseShrinkage MakeShrinkage(const DenoiseValues& values, float fRatio) {
    constexpr float kFineLuminance = 1.6f, kFineColour = 5, kCoarseLuminance = 1.6f, kCoarseColour = 10;
    // The variance of white noise in the coefficients of a row of half overlapping means.
    constexpr float kMeansNoise[8] = {1.875f, 1.6833946f, 1.4937184f, 1.209848f,
                                      0.875f, 0.540152f,  0.2562816f, 0.0666054f};
    const float luminance = LuminanceNoise(values.nLAmount) * fRatio;
    const float colour = kNoiseOfAmount * kColourNoise * values.nCAmount * fRatio;
    const int32_t nFinest = values.nLDetail, nOthers = values.nLThird, nColour = values.nCDetail;
    NoiseShrinkage shrinkage{
        {MakeCurves(kFineLuminance, luminance, 0, nFinest, nOthers, 1),
         MakeCurves(kFineColour, colour, luminance, nColour, nColour, kColourWeight), colour > 0},
        {MakeCurves(kCoarseLuminance, luminance, 0, nOthers, nOthers, 1),
         MakeCurves(kCoarseColour, colour, luminance, nColour, nColour, kColourWeight), colour > 0}};
    for (int32_t k = 0; k < 64; ++k)
        shrinkage.coarse.weight[k] = 1 / (kMeansNoise[k / 8] * kMeansNoise[k % 8]);
    return shrinkage;
}

constexpr int32_t DivideUp(int32_t total, int32_t each) {
    return (total + each - 1) / each;
}

// The deviation that one of so many blocks stays below. Blocks without any noise are clipped or drawn.
float Below(const NoiseCounts& counts, int32_t band, int32_t nOneOf) {
    constexpr int32_t kNone = 4;
    const auto first = counts.at[band] + kNone, end = std::end(counts.at[band]);
    int32_t nMost = std::accumulate(first, end, 0) / nOneOf;
    const auto found = std::find_if(first, end, [&](int32_t count) { return (nMost -= count) < 0; });
    return found == end ? 0 : (found - counts.at[band] + 0.5f) / 8;
}

// The deviation of the calmest blocks, as that which a quarter of them stays below. A tenth has a say too:
// it is lower than by noise alone where a picture is full of texture.
float Quiet(const NoiseCounts& counts, int32_t band) {
    constexpr float kQuarterByTenth = 1.12f;  // in noise alone
    return (Below(counts, band, 4) + kQuarterByTenth * Below(counts, band, 10)) / 2;
}

// How much of a quiet band is noise. Noise is everywhere, so it is hardly weaker in the calmest hundredth of
// the blocks, while texture leaves out some places. Where they can't be told apart, the share is low, since
// lost detail is worse than grain. An empty band, as the colours of a grey picture, shows no texture.
float ShareOfNoise(const NoiseCounts& counts, int32_t band, int32_t calmest) {
    constexpr float kQuietByCalmest = 2;  // in noise at most, as it is uneven too
    const float quiet = Quiet(counts, band);
    if (quiet == 0) return 1;
    return std::pow(std::min(kQuietByCalmest * Below(counts, calmest, 100) / quiet, 1.0f), 5.0f);
}

}  // namespace

HRESULT RemoveNoise(const GriddedPicture& picture, const MVRECT& rect, const DenoiseValues& values,
                    float fRatio, const PictureRows& result) {
    const NoiseShrinkage shrinkage = MakeShrinkage(values, fRatio);
    const auto denoise = INSTRUCTION_SETS(DenoiseTile)::Choose();

    // Each cut costs its margins, so tiles are as high as still leaves every worker a few.
    constexpr int32_t kLeastHeight = 64, kTilesPerWorker = 2;
    const int32_t nWorkers = RegionWorkerCount();
    const int32_t nAcross = DivideUp(rect.Width(), kTileWidth);
    const int32_t nDown = std::min(nWorkers > 1 ? DivideUp(kTilesPerWorker * nWorkers, nAcross) : 1,
                                   std::max(rect.Height() / kLeastHeight, 1));
    const int32_t nWidth = DivideUp(DivideUp(rect.Width(), nAcross), 16) * 16;
    return RunParts(nAcross * nDown, [&](int32_t index) {
        MVRECT part = SplitRows(rect, index / nAcross, nDown);
        part.left += index % nAcross * nWidth;
        part.right = std::min(part.left + nWidth, rect.right);
        PictureRows corner = result;
        corner.pFirst = reinterpret_cast<uint8_t*>(result.At(part.left - rect.left, part.top - rect.top));
        const platform::Pages memory(sizeof(TileMemory));
        if (!memory) return E_OUTOFMEMORY;
        denoise(picture, Moved(part, picture.nGridX, picture.nGridY), shrinkage, corner,
                *memory.Data<TileMemory>());
        return S_OK;
    });
}

HRESULT MeasureNoise(const PictureRows& picture, float fRatio, DenoiseValues& values) {
    constexpr int32_t kEnoughPixels = 1 << 20;
    const int32_t nStrips = std::clamp(kEnoughPixels / 8 / picture.width, 1, std::max(picture.height / 8, 1));
    const int32_t nParts = std::min(RegionWorkerCount(), nStrips);
    std::vector<NoiseCounts> counts(nParts);
    const auto count = INSTRUCTION_SETS(CountNoise)::Choose();
    CHECK_HR(RunParts(nParts, [&](int32_t part) {
        const platform::Pages memory(sizeof(TileMemory));
        if (!memory) return E_OUTOFMEMORY;
        for (int32_t strip = part; strip < nStrips; strip += nParts) {
            const auto top = static_cast<int32_t>(int64_t{strip} * picture.height / nStrips);
            count(picture, top, *memory.Data<TileMemory>(), counts[part]);
        }
        return S_OK;
    }));
    for (int32_t part = 1; part < nParts; ++part) {
        for (int32_t band = 0; band <= kUncut; ++band)
            std::ranges::transform(counts[0].at[band], counts[part].at[band], counts[0].at[band],
                                   std::plus());
    }
    // Texture is weakest in the highest frequencies, but so is noise that a camera or phone has smoothed. The
    // more that has faded, the stronger it is in low ones; colour is measured close to them.
    const auto noise = [&](int32_t band, float power) {
        const float middle = Quiet(counts[0], band), highest = Quiet(counts[0], band + 2);
        const float fading = std::min(middle / std::max(highest, 0.1f), 9.0f);
        return std::max(highest, 0.9f * middle * std::pow(fading, power)) / fRatio;
    };
    constexpr float kFaint = 12;  // removing so little costs hardly any texture
    const float quiet = 1.2f * noise(0, 0.5f);
    const float colour = 1.1f / kColourNoise * noise(1, 0.25f);
    // The relief of skin or plaster is as even as noise, but only light and shade. Noise is in the colours
    // too: strong, or as even.
    constexpr float kMostByColour = 7;
    const float byLight = ShareOfNoise(counts[0], 0, kUncut) * quiet;
    const float byColour = std::max(ShareOfNoise(counts[0], 1, 1) * quiet, kMostByColour * colour);
    const float luminance = std::max(std::min(byLight, byColour), std::min(quiet, kFaint));
    values = {.nLAmount = AmountOfNoise(luminance),
              .nCAmount = static_cast<int32_t>(std::min(colour + 0.5f, 100.0f))};
    return S_OK;
}

}  // namespace pixora::companions
