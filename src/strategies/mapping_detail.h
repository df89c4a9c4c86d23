// Lays a mapping table onto pixels by a local weight, to bring out detail.
#pragma once

#include <cstdint>

#include "platform/pages.h"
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

// What DoMappingWeightAndSaturationEx reads beside the mapping table and the logarithms; 65536 entries each.
struct WeightTables {
    std::span<const int32_t> exponential;  // entry i belongs to the logarithm i / 5909
    std::span<const uint32_t> satMapping;
    std::span<const uint32_t> satWeighting;
};

// Brightens each pixel by the sample of a gradient, one sample a pixel, and keeps its hue.
class CRGBDetailMappingStrategy final : public CRGBMappingStrategy {
public:
    HRESULT InitMappingStrategy() override;

    // Saturation of a brightened pixel by its old saturation, and how much that counts by the pixel's old
    // brightness; both on the scale of the mapping table. Up to 65536 entries, all 0 at first. Without a
    // table nothing changes.
    HRESULT SetSatMappingTable(const uint32_t* pTable, int32_t nCount);
    HRESULT SetSatWeightingTable(const uint32_t* pTable, int32_t nCount);

    WeightTables Tables() const;

    // A full gradient brightens by e to the power dWeight.
    HRESULT DoMappingWeightAndSaturationEx(Source source, Destination destination, Source gradient,
                                           double dWeight) const override;
    HRESULT ApplyMappingDetailFnv(Source source, Destination destination, Source gradient,
                                  const DetailLevels& levels) const override;

private:
    platform::Pages m_pnSatMappingTable;
    platform::Pages m_pnSatWeightingTable;
};

}  // namespace pixora
