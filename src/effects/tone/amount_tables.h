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

    // The response to one amount.
    struct Response {
        const uint16_t* pnLower;  // the neighbour nearer to 0
        const uint16_t* pnUpper;
        double dUpper;  // its share

        uint32_t operator[](uint32_t nSample) const {
            return static_cast<uint32_t>(pnLower[nSample] * (1.0 - dUpper) + 0.5 + pnUpper[nSample] * dUpper);
        }
    };

    // Beyond the last step the response stays the same.
    Response At(double dSteps) const {
        const double size = std::min(double{kSteps}, std::abs(dSteps));
        const auto lower = static_cast<int32_t>(size);
        const int32_t upper = lower < kSteps ? lower + 1 : lower;
        return {Table(dSteps < 0.0 ? -lower : lower), Table(dSteps < 0.0 ? -upper : upper), size - lower};
    }

    // Writes the response to an adjuster's table of the same boundary.
    void Fill(double dSteps, std::span<uint32_t> table) const;

private:
    const uint16_t* Table(int32_t nStep) const { return m_tables.data() + m_nEntries * (nStep + kSteps); }

    size_t m_nEntries;
    std::vector<uint16_t> m_tables;  // from -kSteps to kSteps
};

}  // namespace pixora
