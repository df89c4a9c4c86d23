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

#define PIXORA_INL "strategies/mapping_run.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/hue_keeping.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/mapping.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

using Source = CMappingStrategy::Source;
using Destination = CMappingStrategy::Destination;

HRESULT ApplyToSamples(const CMappingStrategy& strategy, Source source, Destination destination,
                       size_t channels) {
    const RuleTable* pTable = nullptr;
    const HRESULT hr = strategy.GetRuleTable(pTable);
    if (FAILED(hr)) return hr;
    const uint16_t* const tables[] = {pTable->entry, pTable->entry, pTable->entry};
    return MapChannels(source, destination, std::span(tables, channels));
}

HRESULT ApplyWithWeight(const CMappingStrategy& strategy, Source source, Destination destination,
                        int32_t channels, const double* dWeight) {
    CHECK_PTR(dWeight);
    const RuleTable* pTable = nullptr;
    HRESULT hr = strategy.GetRuleTable(pTable);
    channels = std::min({channels, source.step, destination.step});
    for (int32_t c = 0; c < channels && !FAILED(hr); ++c, ++source.first, ++destination.first) {
        uint16_t weighted[65536];
        for (int32_t i = 0; i < 65536; ++i) {
            const double way = std::trunc((pTable->entry[i] - i) * dWeight[c] + 0.5);
            weighted[i] = SaturatingCast<uint16_t>(i + way);
        }
        const uint16_t* const tables[] = {weighted};
        hr = MapChannels(source, destination, tables);
    }
    return hr;
}

template <auto kRule>
HRESULT ApplyToPixels(const CMappingStrategy& strategy, Source source, Destination destination) {
    const RuleTable* pTable = nullptr;
    const HRESULT hr = strategy.GetRuleTable(pTable);
    if (FAILED(hr)) return hr;
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(MapPixels<kRule>)>::Run(source, destination, *pTable);
}

}  // namespace

HRESULT MapChannels(Plane<const uint16_t> source, Plane<uint16_t> destination,
                    std::span<const uint16_t* const> tables) {
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(MapEachChannel)>::Run(source, destination, tables);
}

void CMappingStrategy::SetMappingTable(const uint32_t* pnTable, int32_t nTableSize, int32_t nBoundary) {
    m_bHasTable = pnTable != nullptr;
    CHECK_PTR_VOID(pnTable);
    const int32_t size = std::min(nTableSize, 65536);
    for (int32_t i = 0; i < size; ++i) m_table.entry[i] = static_cast<uint16_t>(pnTable[i]);
    std::fill(m_table.entry + size, std::end(m_table.entry), m_table.entry[size - 1]);
    m_table.nBoundary = nBoundary;
    const uint32_t* white = std::find(pnTable, pnTable + nBoundary, static_cast<uint32_t>(nBoundary));
    m_table.nWhiteClipIndex = static_cast<int32_t>(white - pnTable);
    int32_t black = nBoundary;
    while (black > 0 && pnTable[black] != 0) --black;
    m_table.nBlackClipIndex = black;
}

HRESULT CMappingStrategy::GetRuleTable(const RuleTable*& pTable) const {
    pTable = m_bHasTable ? &m_table : nullptr;
    CHECK_PTR(pTable);
    return m_table.nBoundary < 1 ? E_FAIL : S_OK;
}

HRESULT COneChannelMappingStrategy::ApplyMapping(Source source, Destination destination) const {
    return ApplyToSamples(*this, source, destination, 1);
}

HRESULT COneChannelMappingStrategy::ApplyMappingWithWeight(Source source, Destination destination,
                                                           const double* dWeight) const {
    return ApplyWithWeight(*this, source, destination, 1, dWeight);
}

HRESULT CRGBMappingStrategy::ApplyMapping(Source source, Destination destination) const {
    return ApplyToSamples(*this, source, destination, 3);
}

HRESULT CRGBMappingStrategy::ApplyMappingWithWeight(Source source, Destination destination,
                                                    const double* dWeight) const {
    return ApplyWithWeight(*this, source, destination, 3, dWeight);
}

HRESULT CRGBMappingStrategy::ApplyMappingAvoidHueShift(Source source, Destination destination) const {
    return ApplyToPixels<&AvoidHueShift>(*this, source, destination);
}

HRESULT CRGBMappingStrategy::ApplyMappingAvoidHueShiftEX(Source source, Destination destination) const {
    return ApplyToPixels<&AvoidHueShiftEX>(*this, source, destination);
}

HRESULT CRGBHueFixedMappingStrategy::ApplyMapping(Source source, Destination destination) const {
    return ApplyToPixels<&FixHue>(*this, source, destination);
}

}  // namespace pixora
