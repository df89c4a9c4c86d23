#include "pixel/cubic_row.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "pixel/interpolate.h"
#include "platform/vectors.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

constexpr int32_t kRun = ShiftedRun::kSize;

// Where the pixels of a run are read, filled up to a multiple of eight. Those without room for the cubic
// kernel read anywhere in the window, and are written again afterwards.
struct alignas(32) Taps {
    const uint16_t* first[kRun];  // of the 4 x 4 pixels
    float across[4][kRun];        // the weights of their columns
    float down[4][kRun];          // and of their rows
    int32_t nearest[kRun];        // samples from the first to the nearest alpha
    int32_t cubic[kRun];          // there is room
    int32_t nCubic;               // how many have room. If none, only `cubic` is set.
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

uint64_t SampleBorder(const PictureWindow& source, const ShiftedRun& run, const Taps& taps, int32_t first,
                      int32_t last, uint16_t* pixels) {
    uint64_t outside = 0;
    for (int32_t i = 0; taps.nCubic < run.count && i < run.count; ++i) {
        if (!taps.cubic[i])
            outside |= uint64_t{SampleNearBorder(source, run, i, first, last, pixels + 4 * i)} << i;
    }
    return outside;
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
    const auto sample = channel == 0   ? INSTRUCTION_SETS(SampleChannel<0>)::Choose()
                        : channel == 1 ? INSTRUCTION_SETS(SampleChannel<1>)::Choose()
                                       : INSTRUCTION_SETS(SampleChannel<2>)::Choose();
    return sample(source, run, pixels);
}

}  // namespace pixora
