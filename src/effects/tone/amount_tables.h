#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace pixora {

enum class AmountSlider {
    BlackPoint,    // a step is 20 of the slider
    WhitePoint,    // a step is 20 of the slider
    Exposure,      // a step is 1 EV
    AutoExposure,  // exposure as automatic tone expects it
};

// What a slider does to every sample, measured at eleven amounts: five steps up, five down and the identity.
// Amounts between are blends of their two neighbours. Samples and entries go from 0 to the boundary.
class AmountTables {
public:
    static constexpr int32_t kSteps = 5;  // to either side

    // The set of a slider and boundary (1..65535). It is made when first asked for, then shared and never
    // changed. Throws std::bad_alloc.
    static std::shared_ptr<const AmountTables> Get(AmountSlider slider, int32_t nBoundary);

    AmountTables(AmountSlider slider, int32_t nBoundary);

    // Where an amount lies on the way from one step to the next, away from 0.
    struct Stretch {
        int32_t nFirst;  // the place of sample 0 among the pairs
        double dUpper;   // how much of the way is behind it
    };

    // Beyond the last step it stays the same.
    [[gnu::always_inline]] Stretch StretchOf(double dSteps) const {
        const double size = std::abs(dSteps) < kSteps ? std::abs(dSteps) : kSteps;
        const int32_t lower = std::min(static_cast<int32_t>(size), kSteps - 1);
        const auto side = static_cast<int32_t>(dSteps < 0.0 ? double{kSteps} : 0.0);
        return {(side + lower) * m_nEntries, size - lower};
    }

    // For each stretch and sample: the entry where it begins in the low half, where it ends in the high one.
    // So a blend takes one look-up.
    const uint32_t* Pairs() const { return m_pairs.data(); }

    [[gnu::always_inline]] static int32_t Blend(uint32_t pair, double dUpper) {
        const int32_t lower = pair & 65535, upper = pair >> 16;
        return static_cast<int32_t>(lower * (1.0 - dUpper) + 0.5 + upper * dUpper);
    }

    // The response to one amount.
    struct Response {
        const uint32_t* pPairs;
        double dUpper;

        uint32_t operator[](uint32_t nSample) const { return Blend(pPairs[nSample], dUpper); }
    };

    Response At(double dSteps) const {
        const Stretch stretch = StretchOf(dSteps);
        return {Pairs() + stretch.nFirst, stretch.dUpper};
    }

    // Writes the response to an adjuster's table of the same boundary.
    void Fill(double dSteps, std::span<uint32_t> table) const;

private:
    int32_t m_nEntries;
    std::vector<uint32_t> m_pairs;  // the stretches up, then those down
};

}  // namespace pixora
