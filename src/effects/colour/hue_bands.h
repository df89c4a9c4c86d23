// The eight hue bands of HSL and of black and white: red, orange, yellow, green, aqua, blue, purple, magenta.
// A hue lies between the peaks of two neighbouring bands and takes a share of the curves of each.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "pixel/hsv.h"
#include "pixora/result.h"
#include "platform/pages.h"

namespace pixora {

constexpr int32_t kHueBands = 8;
constexpr int32_t kFullWeight = 1024;

constexpr int32_t NextBand(int32_t band) {
    return (band + 1) & (kHueBands - 1);
}

// The rounded share of a number, for a weight from 0 to kFullWeight.
[[gnu::always_inline]] constexpr int32_t Weigh(int32_t number, int32_t weight) {
    return (number * weight + kFullWeight / 2) >> 10;
}

// The bands around a hue and their weights, from 0 to 1 or to kFullWeight; the integer ones are cut off and
// may add up to a little less. E_INVALIDARG for a hue beside the circle.
HRESULT GetHueWeight(int32_t nHue, int32_t& nBand1, int32_t& nBand2, double& dWeight1, double& dWeight2);
HRESULT GetHueWeightINT(int32_t nHue, int32_t& nBand1, int32_t& nBand2, int32_t& nWeight1, int32_t& nWeight2);

// How far from 0 the farthest of some sliders stands.
int64_t ReachOf(std::span<const int32_t> nSliders);

// What each hue becomes under the hue sliders of the bands. Sliders within -100..100 keep all entries on the
// circle; those within -1000..1000 give a table too.
using HueTable = std::array<int32_t, kHueCircle>;
void GenerateHueTable(std::span<const int32_t, kHueBands> nSliders, HueTable& table);

// The points of a cardinal curve. None stands for the identity.
struct CurvePivots {
    CurvePivots() = default;
    // The coordinates are cut towards zero.
    CurvePivots(std::initializer_list<std::array<double, 2>> points);

    // Its nBoundary + 1 entries.
    std::vector<uint32_t> Draw(int32_t nBoundary) const;

    friend bool operator==(const CurvePivots&, const CurvePivots&) = default;

    int32_t nCount = 0;
    int32_t x[5] = {}, y[5] = {};
};

// Sets of one curve for each band. A pixel needs the same entry of two neighbouring bands, so these share a
// word: the band's own in the lower half, that of the next in the upper.
class BandCurves {
public:
    BandCurves(int32_t nSets, int32_t nBoundary) : m_nBoundary(nBoundary), m_drawn(nSets * kHueBands) {}

    // Gives each curve the pivots of pivotsOf(set, band). Only what changes is drawn, equal curves once.
    template <class PivotsOf>
    HRESULT Update(PivotsOf pivotsOf) {
        std::vector<CurvePivots> wanted;
        for (size_t i = 0; i < m_drawn.size(); ++i) wanted.push_back(pivotsOf(i / kHueBands, i % kHueBands));
        return Redraw(wanted);
    }

    // After an update: the words of a set, band after band, each from 0 to the boundary.
    const uint32_t* Words(int32_t nSet) const { return WordsOf(nSet, 0); }

    // How many curves were calculated so far.
    int32_t DrawCount() const { return m_nDrawCount; }

private:
    HRESULT Redraw(std::span<const CurvePivots> wanted);
    void Store(int32_t nSet, int32_t nBand, std::span<const uint32_t> curve);
    uint32_t* WordsOf(int32_t nSet, int32_t nBand) const {
        return m_words.Data<uint32_t>() + static_cast<size_t>(nSet * kHueBands + nBand) * (m_nBoundary + 1);
    }

    const int32_t m_nBoundary;
    std::vector<std::optional<CurvePivots>> m_drawn;
    platform::Pages m_words;
    int32_t m_nDrawCount = 0;
};

// The tables that no slider changes, made for the process when they are first asked for.
struct HueBandTables {
    static const HueBandTables& Get();

    static constexpr int32_t kPowRows = 17, kPowColumns = 4097;
    using Weights = std::array<uint16_t, kHsvFull + 1>;  // from 0 to kFullWeight

    // GetHueWeightINT of each hue: the first band in bits 0 to 7, its weight in 8 to 19, that of the next
    // above.
    std::array<uint32_t, kHueCircle> m_nHueWeightTable;

    Weights m_nSaturationWeightTable;
    Weights m_nValueWeightTable;
    Weights m_nBWSaturationWeightTable;
    Weights m_nBWSkinSaturationWeightTable;

    // Row k holds (j / 4096) to a power that falls from 1.7 for the darkest row to 1 for the brightest.
    std::array<float, kPowRows * kPowColumns> m_fSaturationPowTable;

private:
    HueBandTables();
};

}  // namespace pixora
