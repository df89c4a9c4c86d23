#include "pixel/cubic_row.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "pixel/interpolate.h"
#include "pixel/pixel_words.h"
#include "platform/vectors.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

constexpr int32_t kStrip = ShiftedStrip::kSize;

// Where the pixels of a strip are read, filled up to a multiple of eight. Those without room for the cubic
// kernel read anywhere in the window, and are written again afterwards.
struct alignas(32) Taps {
    const uint16_t* first[kStrip];  // of the 4 x 4 pixels
    float across[4][kStrip];        // the weights of their columns
    float down[4][kStrip];          // and of their rows
    int32_t nearest[kStrip];        // samples from the first to the nearest alpha
    int32_t cubic[kStrip];          // there is room
    int32_t nCubic;                 // how many have room. If none, only `cubic` is set.
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/cubic_row.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

uint64_t SampleCubicStrip(const PictureWindow& source, const ShiftedStrip& strip, uint16_t* pixels) {
    return INSTRUCTION_SETS(SamplePixels)::Choose()(source, strip, pixels);
}

uint64_t SampleCubicStrip(const PictureWindow& source, const ShiftedStrip (&colours)[3], uint16_t* pixels) {
    return INSTRUCTION_SETS(SampleColours)::Choose()(source, colours, pixels);
}

}  // namespace pixora
