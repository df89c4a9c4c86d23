// Ways to lay an adjuster's finished table onto 16-bit pixels in blue, green, red order; a fourth sample
// stays as it is. Source and destination may be the same pixels, and the destination must not be smaller. A
// refusal writes nothing: E_POINTER without pixels, E_INVALIDARG for a destination that is too small. Any
// number of threads may share a table.
#pragma once

#include <cstdint>
#include <span>

#include "pixel/pixel_buffer.h"
#include "pixora/result.h"
#include "runtime/region_kernel.h"
#include "strategies/mapping_rules.h"

namespace pixora {

// Maps the first samples of each pixel, every one through a table of its own with 65536 entries.
HRESULT MapChannels(Plane<const uint16_t> source, Plane<uint16_t> destination,
                    std::span<const uint16_t* const> tables);

// What all these answer to buffers that they cannot map.
HRESULT CheckMapping(const PixelBuffer& source, const PixelBuffer& destination);

// Maps the first sample of each pixel.
struct COneChannelMappingStrategy {
    static HRESULT ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                const PixelBuffer& destination);

    // Goes only a part of the way to the mapped value; one weight a channel.
    static HRESULT ApplyMappingWithWeight(const RuleTable& table, const PixelBuffer& source,
                                          const PixelBuffer& destination, const double* dWeight);
};

// Maps blue, green and red each for itself, or so that the hue stays.
struct CRGBMappingStrategy {
    static HRESULT ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                const PixelBuffer& destination);
    static HRESULT ApplyMappingWithWeight(const RuleTable& table, const PixelBuffer& source,
                                          const PixelBuffer& destination, const double* dWeight);

    // The largest and the smallest sample of a pixel are mapped; the middle one keeps its place between them,
    // as far as that lies between its old and its mapped value. The first form lets go of the hue where the
    // table clips.
    static HRESULT ApplyMappingAvoidHueShift(const RuleTable& table, const PixelBuffer& source,
                                             const PixelBuffer& destination);
    static HRESULT ApplyMappingAvoidHueShiftEX(const RuleTable& table, const PixelBuffer& source,
                                               const PixelBuffer& destination);
};

// Maps the largest and the smallest sample and keeps the hue in any case.
struct CRGBHueFixedMappingStrategy {
    static HRESULT ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                const PixelBuffer& destination);
};

}  // namespace pixora
