#include "pixel/cubic_row.h"

#include <algorithm>
#include <cstring>

#include "pixel/interpolate.h"
#include "platform/vectors.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

using Float8 [[gnu::vector_size(32)]] = float;
using Uint8 [[gnu::vector_size(32)]] = uint32_t;

// The weights of four neighbours as polynomials of the fraction, highest power first.
constexpr float kSlope = 0.25f;  // half the tension
constexpr float kWeights[4][4] = {{-kSlope, 2 * kSlope, -kSlope, 0},
                                  {2 - kSlope, kSlope - 3, 0, 1},
                                  {kSlope - 2, 3 - 2 * kSlope, kSlope, 0},
                                  {kSlope, -kSlope, 0, 0}};

// Where the pixels of a run are read, in the window's coordinates.
struct Taps {
    int32_t column[ShiftedRun::kSize];  // of the pixel to the upper left of the position
    int32_t row[ShiftedRun::kSize];
    float across[ShiftedRun::kSize];     // the fraction of x
    float down[4][ShiftedRun::kSize];    // the weights of the four rows
    int32_t nearest[ShiftedRun::kSize];  // samples from the first of the 4 x 4 pixels to the nearest alpha
    int32_t cubic[ShiftedRun::kSize];    // all of these pixels exist
};

// Writes the samples `first` to `last` of pixel i where the cubic kernel has no room. True if it lies
// outside.
bool SampleNearBorder(const PictureWindow& source, const ShiftedRun& run, int32_t i, int32_t first,
                      int32_t last, uint16_t* pixel) {
    const PixelBuffer& from = source.pixels;
    const double x = run.x + i + static_cast<double>(run.dx[i]), y = run.y + static_cast<double>(run.dy[i]);
    const auto within = [](double position, int32_t size) {
        return position > 0 ? std::min(position, size - 1.0) : 0.0;
    };
    const double column = within(x - source.nLeft, from.nWidth), row = within(y - source.nTop, from.nHeight);
    Uint4 value =
        detail::Bilinear<Uint4>(from.pBuffer, from.nWidth, from.nHeight, 4, from.nStride, column, row) >> 16;
    for (int c = 0; c < 3; ++c) value[c] = std::min<uint32_t>(value[c], from.nChannelBoundary);
    value[3] = from.At(static_cast<int32_t>(column + 0.5), static_cast<int32_t>(row + 0.5))[3];
    for (int32_t c = first; c <= last; ++c) pixel[c] = static_cast<uint16_t>(value[c]);
    return !detail::IsInside(source.nPictureWidth, source.nPictureHeight, x, y);
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/cubic_row.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

uint64_t SampleCubicRun(const PictureWindow& source, const ShiftedRun& run, uint16_t* pixels) {
    return INSTRUCTION_SETS(SamplePixels)::Choose()(source, run, pixels);
}

uint64_t SampleCubicRun(const PictureWindow& source, const ShiftedRun& run, int32_t channel,
                        uint16_t* pixels) {
    return INSTRUCTION_SETS(SampleChannel)::Choose()(source, run, channel, pixels);
}

}  // namespace pixora
