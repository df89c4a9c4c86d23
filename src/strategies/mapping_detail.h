// Lays a mapping table onto pixels by a local weight, to bring out detail.
#pragma once

#include <cstdint>
#include <span>

#include "strategies/mapping.h"

namespace pixora {

// How ApplyMappingDetailFnv spreads the tones of a picture. The tables belong to the caller and have 65536
// entries each.
struct DetailLevels {
    double dLow = 0;  // sample values between which the picture has its tones
    double dHigh = 0;
    double dMean = 0;
    double dAmount = 0;                       // a full gradient brightens by e to the power dAmount / 10
    const double* dLogTable = nullptr;        // of a sample, to the base e
    const double* dExpTable = nullptr;        // entry i belongs to the logarithm i / 5909
    const double* dWeightingTable = nullptr;  // how much the gradient counts, by brightness
};

// How saturated a brightened pixel becomes, by its old saturation, and how much that counts, by its old
// brightness; both on the scale of the mapping table.
struct SaturationTables {
    uint32_t mapping[65536] = {};
    uint32_t weighting[65536] = {};
};

// Brightens each pixel by the sample of a gradient, one sample a pixel, and keeps its hue. A gradient that is
// smaller than the source is refused as a destination is.
struct CRGBDetailMappingStrategy {
    // A full gradient brightens by e to the power dWeight.
    static HRESULT DoMappingWeightAndSaturationEx(const RuleTable& table, const SaturationTables& saturation,
                                                  const PixelBuffer& source, const PixelBuffer& destination,
                                                  const PixelBuffer& gradient, double dWeight);

    // What that reads beside the tables: 65536 entries, of which number i belongs to the logarithm i / 5909.
    static std::span<const int32_t> Exponentials();

    static HRESULT ApplyMappingDetailFnv(const RuleTable& table, const PixelBuffer& source,
                                         const PixelBuffer& destination, const PixelBuffer& gradient,
                                         const DetailLevels& levels);
};

}  // namespace pixora
