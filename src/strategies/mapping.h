// Strategies that lay a mapping table onto pictures.
#pragma once

#include <cstdint>
#include <span>

#include "pixora/result.h"
#include "runtime/region_kernel.h"
#include "strategies/mapping_rules.h"

namespace pixora {

enum MappingStrategyType : int32_t {
    RGB_STRATEGY,  // also made for every number that is not listed
    HSL_STRATEGY,
    HSV_STRATEGY,
    HSL_SATURATION_STRATEGY,
    LAB_STRATEGY,
    ONE_CHANNEL_STRATEGY,
    RGB_HUEFIXED_STRATEGY,
    RGB_DETAIL_STRATEGY,
};

// Maps the first samples of each pixel, every one through a table of its own with 65536 entries.
HRESULT MapChannels(Plane<const uint16_t> source, Plane<uint16_t> destination,
                    std::span<const uint16_t* const> tables);

struct DetailLevels;

// Takes an adjuster's table and lays it onto 16-bit pixels in blue, green, red order; a fourth sample
// stays as it is. Source and destination have one size and may be the same pixels. All answer E_POINTER while
// the strategy has no table. Any number of threads may apply at once.
class CMappingStrategy {
public:
    using Source = Plane<const uint16_t>;
    using Destination = Plane<uint16_t>;

    virtual ~CMappingStrategy() = default;

    // Once, before anything else.
    virtual HRESULT InitMappingStrategy() { return S_OK; }

    // Copies the table as the rules read it, so call this again after changing it.
    void SetMappingTable(const uint32_t* pnTable, int32_t nTableSize, int32_t nBoundary);

    // For kernels that map pixels themselves, with the functions of mapping_rules.h.
    HRESULT GetRuleTable(const RuleTable*& pTable) const;

    virtual HRESULT ApplyMapping(Source source, Destination destination) const = 0;

    // Goes only a part of the way to the mapped value; one weight a channel.
    virtual HRESULT ApplyMappingWithWeight(Source, Destination, const double* /*dWeight*/) const {
        return E_NOTIMPL;
    }

    // Strategies that know no better way to keep the hue or to bring out detail apply the plain mapping.
    virtual HRESULT ApplyMappingAvoidHueShift(Source source, Destination destination) const {
        return ApplyMapping(source, destination);
    }
    virtual HRESULT ApplyMappingAvoidHueShiftEX(Source source, Destination destination) const {
        return ApplyMapping(source, destination);
    }
    virtual HRESULT DoMappingWeightAndSaturationEx(Source source, Destination destination,
                                                   Source /*gradient*/, double /*dWeight*/) const {
        return ApplyMapping(source, destination);
    }
    virtual HRESULT ApplyMappingDetailFnv(Source source, Destination destination, Source /*gradient*/,
                                          const DetailLevels&) const {
        return ApplyMapping(source, destination);
    }

private:
    bool m_bHasTable = false;
    RuleTable m_table;
};

// Maps the first sample of each pixel.
class COneChannelMappingStrategy final : public CMappingStrategy {
public:
    HRESULT ApplyMapping(Source source, Destination destination) const override;
    HRESULT ApplyMappingWithWeight(Source source, Destination destination,
                                   const double* dWeight) const override;
};

// Maps blue, green and red each for itself, or so that the hue stays.
class CRGBMappingStrategy : public CMappingStrategy {
public:
    HRESULT ApplyMapping(Source source, Destination destination) const override;
    HRESULT ApplyMappingWithWeight(Source source, Destination destination,
                                   const double* dWeight) const override;
    HRESULT ApplyMappingAvoidHueShift(Source source, Destination destination) const override;
    HRESULT ApplyMappingAvoidHueShiftEX(Source source, Destination destination) const override;
};

// Maps the largest and the smallest sample and keeps the hue in any case.
class CRGBHueFixedMappingStrategy final : public CMappingStrategy {
public:
    HRESULT ApplyMapping(Source source, Destination destination) const override;
};

}  // namespace pixora
