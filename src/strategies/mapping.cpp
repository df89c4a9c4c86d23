/*
 * Lays a finished table onto pixels in two ways: channel by channel through MapChannels, or by a
 * rule that looks at a whole pixel. The strategies only choose a channel count or a rule;
 * MapSamples, MapWithWeight and MapByRule check the buffers, build what the kernel needs and start
 * it. The kernels come from the included .inl files, one form for each instruction set, and work
 * on rows. Nothing is kept between calls.
 */
#include "strategies/mapping.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "pixel/look_up.h"
#include "pixel/pixel_words.h"
#include "platform/prefetch.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/saturate.h"

#define PIXORA_UP_TO_AVX2
#define PIXORA_INL "strategies/mapping_strip.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/hue_keeping.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/mapping.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

HRESULT MapSamples(const RuleTable& table, const PixelBuffer& source, const PixelBuffer& destination,
                   size_t channels) {
    const HRESULT hr = CheckMapping(source, destination);
    if (FAILED(hr)) return hr;
    // The length of the span tells the kernel how many samples of a pixel to map. All channels
    // share one table, and channels must not exceed 3, the size of this array.
    const uint16_t* const tables[] = {table.entry, table.entry, table.entry};
    return MapChannels(source.View(), destination.View(), std::span(tables, channels));
}

HRESULT MapWithWeight(const RuleTable& table, const PixelBuffer& source, const PixelBuffer& destination,
                      int32_t channels, const double* dWeight) {
    CHECK_PTR(dWeight);
    // A failed check is not returned at once, but it keeps the loop from starting and is returned
    // at the end.
    HRESULT hr = CheckMapping(source, destination);
    Plane<const uint16_t> from = source.View();
    Plane<uint16_t> to = destination.View();
    // Pixels with fewer samples limit the channels, so a weight beyond the smaller step is not
    // read.
    channels = std::min({channels, from.step, to.step});
    // Each round maps one channel: moving both planes on by one sample makes channel c the first
    // sample of its pixel, which is what a single table applies to.
    for (int32_t c = 0; c < channels && !FAILED(hr); ++c, ++from.first, ++to.first) {
        uint16_t weighted[65536];
        for (int32_t i = 0; i < 65536; ++i) {
            // Weight 0.5 takes sample 100 with entry 200 to trunc(50.5) = 50 above it, so 150.
            const double way = std::trunc((table.entry[i] - i) * dWeight[c] + 0.5);
            // A weight above 1 can overshoot the 16-bit range: sample 60000 with entry 65000 and
            // weight 2 would give 70000, and the cast holds it at 65535.
            weighted[i] = SaturatingCast<uint16_t>(i + way);
        }
        const uint16_t* const tables[] = {weighted};
        hr = MapChannels(from, to, tables);
    }
    return hr;
}

// The rule is a template argument, so each rule gets its own kernels and no call through a pointer
// is needed for a pixel.
template <auto kRule>
HRESULT MapByRule(const RuleTable& table, const PixelBuffer& source, const PixelBuffer& destination) {
    const HRESULT hr = CheckMapping(source, destination);
    if (FAILED(hr)) return hr;
    using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(MapPixels<kRule>)>;
    return Kernel::Run(source.View(), destination.View(), table);
}

}  // namespace

HRESULT MapChannels(Plane<const uint16_t> source, Plane<uint16_t> destination,
                    std::span<const uint16_t* const> tables) {
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(MapEachChannel)>::Run(source, destination, tables);
}

// Pointers are tested before sizes, so a missing buffer answers E_POINTER whatever its size. The
// destination may be larger than the source; what lies outside the source's rectangle is not part
// of the mapping.
HRESULT CheckMapping(const PixelBuffer& source, const PixelBuffer& destination) {
    CHECK_PTR(source.pBuffer);
    CHECK_PTR(destination.pBuffer);
    return Contains(destination.Rect(), source.Rect()) ? S_OK : E_INVALIDARG;
}

HRESULT COneChannelMappingStrategy::ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                                 const PixelBuffer& destination) {
    return MapSamples(table, source, destination, 1);
}

HRESULT COneChannelMappingStrategy::ApplyMappingWithWeight(const RuleTable& table, const PixelBuffer& source,
                                                           const PixelBuffer& destination,
                                                           const double* dWeight) {
    return MapWithWeight(table, source, destination, 1, dWeight);
}

HRESULT CRGBMappingStrategy::ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                          const PixelBuffer& destination) {
    return MapSamples(table, source, destination, 3);
}

HRESULT CRGBMappingStrategy::ApplyMappingWithWeight(const RuleTable& table, const PixelBuffer& source,
                                                    const PixelBuffer& destination, const double* dWeight) {
    // Reads up to three weights, in the order of the samples: blue, green, red.
    return MapWithWeight(table, source, destination, 3, dWeight);
}

HRESULT CRGBMappingStrategy::ApplyMappingAvoidHueShift(const RuleTable& table, const PixelBuffer& source,
                                                       const PixelBuffer& destination) {
    return MapByRule<&AvoidHueShift>(table, source, destination);
}

HRESULT CRGBMappingStrategy::ApplyMappingAvoidHueShiftEX(const RuleTable& table, const PixelBuffer& source,
                                                         const PixelBuffer& destination) {
    return MapByRule<&AvoidHueShiftEX>(table, source, destination);
}

HRESULT CRGBHueFixedMappingStrategy::ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                                  const PixelBuffer& destination) {
    return MapByRule<&FixHue>(table, source, destination);
}

}  // namespace pixora
