#include "strategies/mapping.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "pixel/pixel_words.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/saturate.h"

#define PIXORA_INL "strategies/mapping_run.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/mapping.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

using Source = CMappingStrategy::Source;
using Destination = CMappingStrategy::Destination;

HRESULT ApplyToSamples(const CMappingStrategy& strategy, Source source, Destination destination,
                       size_t channels) {
    RuleTable table;
    const HRESULT hr = strategy.GetRuleTable(table);
    if (FAILED(hr)) return hr;
    const uint16_t* const tables[] = {table.entry, table.entry, table.entry};
    return MapChannels(source, destination, std::span(tables, channels));
}

HRESULT ApplyWithWeight(const CMappingStrategy& strategy, Source source, Destination destination,
                        int32_t channels, const double* dWeight) {
    CHECK_PTR(dWeight);
    RuleTable table;
    HRESULT hr = strategy.GetRuleTable(table);
    channels = std::min({channels, source.step, destination.step});
    for (int32_t c = 0; c < channels && !FAILED(hr); ++c, ++source.first, ++destination.first) {
        uint16_t weighted[65536];
        for (int32_t i = 0; i < 65536; ++i) {
            const double way = std::trunc((table.entry[i] - i) * dWeight[c] + 0.5);
            weighted[i] = SaturatingCast<uint16_t>(i + way);
        }
        const uint16_t* const tables[] = {weighted};
        hr = MapChannels(source, destination, tables);
    }
    return hr;
}

template <auto kRule>
HRESULT ApplyToPixels(const CMappingStrategy& strategy, Source source, Destination destination) {
    RuleTable table;
    const HRESULT hr = strategy.GetRuleTable(table);
    if (FAILED(hr)) return hr;
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(MapPixels<kRule>)>::Run(source, destination, table);
}

}  // namespace

HRESULT MapChannels(Plane<const uint16_t> source, Plane<uint16_t> destination,
                    std::span<const uint16_t* const> tables) {
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(MapEachChannel)>::Run(source, destination, tables);
}

void CMappingStrategy::SetMappingTable(const uint32_t* pnTable, int32_t nTableSize, int32_t nBoundary) {
    m_pnMappingTable = pnTable;
    CHECK_PTR_VOID(m_pnMappingTable);
    m_nTableSize = nTableSize;
    m_nMaxValue = nBoundary;
    const uint32_t* end = pnTable + nBoundary + 1;
    const uint32_t* white = std::find(pnTable, end, static_cast<uint32_t>(nBoundary));
    m_nWhiteClipIndex = std::min(static_cast<int32_t>(white - pnTable), nBoundary);
    m_nBlackClipIndex = nBoundary;
    while (m_nBlackClipIndex > 0 && pnTable[m_nBlackClipIndex] != 0) --m_nBlackClipIndex;
}

HRESULT CMappingStrategy::GetRuleTable(RuleTable& table) const {
    CHECK_PTR(m_pnMappingTable);
    if (m_nMaxValue < 1) return E_FAIL;
    const int32_t size = std::min(m_nTableSize, 65536);
    for (int32_t i = 0; i < size; ++i) table.entry[i] = static_cast<uint16_t>(m_pnMappingTable[i]);
    std::fill(table.entry + size, std::end(table.entry), table.entry[size - 1]);
    table.nBoundary = m_nMaxValue;
    table.nWhiteClipIndex = m_nWhiteClipIndex;
    table.nBlackClipIndex = m_nBlackClipIndex;
    return S_OK;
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
