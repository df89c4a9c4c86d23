/*
 * Splits a hue between two neighbouring bands, bends the circle of hues by sliders, and draws the
 * curves and fixed tables that belong to the bands. kBands drives both the weights and the hue
 * table. BandCurves remembers the pivots last drawn, so that Redraw draws just the changed curves
 * and Store packs them into words shared by neighbours. HueBandTables uses the same weight and
 * curve code.
 */
#include "effects/colour/hue_bands.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <numeric>
#include <type_traits>

#include "runtime/check.h"
#include "runtime/saturate.h"
#include "strategies/curve.h"

namespace pixora {
namespace {

// In hundredths of a degree.
struct HueBand {
    int32_t start, peak, end;
    int32_t negativeScale, positiveScale;  // how far the hue slider moves the peak at -100 and +100
};

// Sorted by peak, which the search in HueWeights needs. A band starts at the peak before it; red's
// -3000 is magenta's 33000 one turn back.
constexpr HueBand kBands[kHueBands] = {
    {-3000, 0, 3000, 3000, 3000},      {0, 3000, 5500, 3000, 3000},       {3000, 5500, 9500, 3000, 3600},
    {5500, 9500, 16000, 3600, 5850},   {9500, 16000, 23000, 5850, 6300},  {16000, 23000, 27500, 6300, 4000},
    {23000, 27500, 33000, 4050, 4950}, {27500, 33000, 35999, 4950, 2999},
};

// The first band falls and the second rises. Magenta ends one hundredth before red has risen.
template <class Weight>
HRESULT HueWeights(int32_t nHue, Weight full, int32_t& nBand1, int32_t& nBand2, Weight& weight1,
                   Weight& weight2) {
    // Checked before the search, since a negative hue lies before every peak and would give band
    // -1.
    if (nHue < 0 || nHue >= kHueCircle) return E_INVALIDARG;
    nBand1 = static_cast<int32_t>(std::ranges::upper_bound(kBands, nHue, {}, &HueBand::peak) - kBands) - 1;
    nBand2 = NextBand(nBand1);
    const HueBand &falling = kBands[nBand1], &rising = kBands[nBand2];
    // Multiplied before the division, or integer weights off the peak would be cut to 0. Hue 6500
    // lies between bands 2 and 3 and gives 1024 * 3000 / 4000 = 768 and 1024 * 1000 / 4000 = 256.
    weight1 = full * (falling.end - nHue) / (falling.end - falling.peak);
    weight2 = full * (nHue - falling.peak) / (rising.peak - rising.start);
    return S_OK;
}

void DrawWeights(const CurvePivots& pivots, HueBandTables::Weights& weights) {
    std::ranges::transform(pivots.Draw(kHsvFull), weights.begin(), [](uint32_t entry) {
        return static_cast<uint16_t>(entry / double{kHsvFull} * kFullWeight + 0.5);
    });
}

}  // namespace

HRESULT GetHueWeight(int32_t nHue, int32_t& nBand1, int32_t& nBand2, double& dWeight1, double& dWeight2) {
    return HueWeights(nHue, 1.0, nBand1, nBand2, dWeight1, dWeight2);
}

HRESULT GetHueWeightINT(int32_t nHue, int32_t& nBand1, int32_t& nBand2, int32_t& nWeight1,
                        int32_t& nWeight2) {
    return HueWeights(nHue, kFullWeight, nBand1, nBand2, nWeight1, nWeight2);
}

int64_t ReachOf(std::span<const int32_t> nSliders) {
    int64_t nReach = 0;
    // Widened to 64 bits before std::abs, as the lowest int32_t has no positive counterpart in 32
    // bits. No sliders give 0.
    for (const int64_t nSlider : nSliders) nReach = std::max(nReach, std::abs(nSlider));
    return nReach;
}

void GenerateHueTable(std::span<const int32_t, kHueBands> nSliders, HueTable& table) {
    std::iota(table.begin(), table.end(), 0);
    for (int32_t i = 0; i < kHueBands; ++i) {
        if (nSliders[i] == 0) continue;
        const auto [start, peak, end, negativeScale, positiveScale] = kBands[i];
        const double shift = nSliders[i] / 100.0 * (nSliders[i] < 0 ? negativeScale : positiveScale);
        for (int32_t hue = start; hue <= end; ++hue) {
            const double way =
                hue < peak ? shift * (hue - start) / (peak - start) : shift * (end - hue) / (end - peak);
            // Cut towards zero, so -100 moves by one less than +100. Stored edits rely on it.
            table[WrapHue(hue)] += static_cast<int32_t>(way + 0.5);
        }
    }
    // Brought back to the circle only after the moves of overlapping bands have been added up. Red
    // at -100 leaves -2999 at hue 0, which becomes 33001.
    for (int32_t& hue : table) hue += hue >= kHueCircle ? -kHueCircle : hue < 0 ? kHueCircle : 0;
}

// Takes at most five points, the size of x and y. Slots beyond nCount stay 0, so the defaulted
// comparison depends on the given points alone.
CurvePivots::CurvePivots(std::initializer_list<std::array<double, 2>> points) {
    for (const auto& point : points) {
        x[nCount] = SaturatingCast<int32_t>(point[0]);
        y[nCount++] = SaturatingCast<int32_t>(point[1]);
    }
}

std::vector<uint32_t> CurvePivots::Draw(int32_t nBoundary) const {
    std::vector<uint32_t> table(nBoundary + 1);
    if (nCount == 0) {
        std::iota(table.begin(), table.end(), 0u);
        return table;
    }
    // This curve refuses no pivots; only memory can be missing.
    CCardinalStrategy curve;
    if (FAILED(curve.SetPivots(x, y, nCount, nBoundary))) throw std::bad_alloc();
    curve.GenerateMappingTable(table.data(), nBoundary);
    return table;
}

HRESULT BandCurves::Redraw(std::span<const CurvePivots> wanted) {
    if (!m_words) m_words = platform::Pages(m_drawn.size() * (m_nBoundary + 1) * sizeof(uint32_t));
    CHECK_ALLOC(m_words);
    for (size_t first = 0; first < wanted.size(); ++first) {
        if (m_drawn[first] == wanted[first]) continue;
        const std::vector<uint32_t> curve = wanted[first].Draw(m_nBoundary);
        ++m_nDrawCount;
        // One drawing serves all later curves that want the same pivots. m_drawn changes only
        // after Store, so an exception from Draw leaves the curve due for the next update.
        for (size_t i = first; i < wanted.size(); ++i) {
            if (wanted[i] != wanted[first] || m_drawn[i] == wanted[i]) continue;
            Store(i / kHueBands, i % kHueBands, curve);
            m_drawn[i] = wanted[i];
        }
    }
    return S_OK;
}

// Each mask keeps the half that holds the other band's curve. Entries must fit into 16 bits, or
// they would spill over. Band 0 also goes into the upper half of band 7.
void BandCurves::Store(int32_t nSet, int32_t nBand, std::span<const uint32_t> curve) {
    uint32_t* const own = WordsOf(nSet, nBand);
    uint32_t* const before = WordsOf(nSet, (nBand + kHueBands - 1) % kHueBands);
    for (size_t i = 0; i < curve.size(); ++i) own[i] = (own[i] & 0xffff0000) | curve[i];
    for (size_t i = 0; i < curve.size(); ++i) before[i] = (before[i] & 0xffff) | curve[i] << 16;
}

const HueBandTables& HueBandTables::Get() {
    // Threads may still render while the process ends.
    static_assert(std::is_trivially_destructible_v<HueBandTables>);
    static const HueBandTables tables;
    return tables;
}

HueBandTables::HueBandTables() {
    for (int32_t hue = 0; hue < kHueCircle; ++hue) {
        int32_t band1, band2, weight1, weight2;
        GetHueWeightINT(hue, band1, band2, weight1, weight2);
        // The result above needs no check, as the loop stays on the circle. Hue 6500 packs 2, 768
        // << 8 and 256 << 20 into 0x10030002.
        m_nHueWeightTable[hue] = band1 | weight1 << 8 | weight2 << 20;
    }
    DrawWeights({{0, 0}, {816, 816}, {13056, 24480}, {32640, 32640}}, m_nSaturationWeightTable);
    DrawWeights({{0, 0}, {8160, 3264}, {16320, 16320}, {24480, 29376}, {32640, 32640}}, m_nValueWeightTable);
    DrawWeights({{0, 0}, {9792, 3264}, {19584, 24480}, {32640, 32640}}, m_nBWSaturationWeightTable);
    DrawWeights({{0, 0}, {9792, 6528}, {19584, 24480}, {32640, 32640}}, m_nBWSkinSaturationWeightTable);
    for (int32_t row = 0; row < kPowRows; ++row) {
        // Row 0 gives 1.7, row 8 gives 1.35 and row 16 gives 1.
        const float exponent = (1.0f - 0.0625f * row) * 0.7f + 1.0f;
        for (int32_t column = 0; column < kPowColumns; ++column) {
            m_fSaturationPowTable[row * kPowColumns + column] = std::pow(column / 4096.0f, exponent);
        }
    }
}

}  // namespace pixora
