// What shift_curves.inl does, told plainly and for one pixel.
#pragma once

#include <map>
#include <vector>

#include "effects/colour/colour_testing.h"
#include "effects/tone/tone_adjusters.h"

namespace pixora::testing {

// Keeps a table for each of the four amounts and works out the blend of two of them anew at each
// call.
class NaiveShift {
public:
    template <class Adjuster>
    NaiveShift(HRESULT (Adjuster::*set)(double), int32_t near, int32_t far, int32_t nBoundary = 65535)
        : m_near(near), m_far(far) {
        for (const int32_t amount : {-far, -near, near, far}) {
            Adjuster curve;
            curve.SetBoundary(nBoundary);
            curve.SetCurveStrategy(C1SPLINE_STRATEGY);
            EXPECT_EQ(S_OK, (curve.*set)(amount));
            m_tables[amount].assign(curve.Table().begin(), curve.Table().end());
        }
    }

    int32_t operator()(int32_t level, int32_t shift) const {
        const auto at = [&](int32_t amount) {
            // Amount 0 has no table, as it stands for the identity; the sign of the shift picks
            // the side.
            return amount ? m_tables.at(shift < 0 ? -amount : amount)[level] : level;
        };
        const int32_t size = std::abs(shift);
        if (size >= m_far * 2048) return at(m_far);
        const auto [from, to] = size < m_near * 2048 ? std::pair(0, m_near) : std::pair(m_near, m_far);
        // With near 100 and far 300, a shift of 200 * 2048 gives (409600 - 204800) / 200 = 1024,
        // half of each curve.
        const int32_t weight = (size - from * 2048) / (to - from);
        return (at(from) * (2048 - weight) + at(to) * weight + 1024) / 2048;
    }
    Rgb operator()(Rgb colour, int32_t shift) const {
        for (int32_t& level : colour) level = (*this)(level, shift);
        return colour;
    }

private:
    const int32_t m_near, m_far;
    std::map<int32_t, std::vector<int32_t>> m_tables;
};

// Puts the middle channel back to where it lay between the smallest and the largest: 100, 200, 300
// turned into 200, 500, 600 gives 200 + 100 * 400 / 200 = 400.
inline Rgb WithHueOf(const Rgb& was, Rgb now) {
    std::array order{0, 1, 2};
    std::ranges::sort(order, {}, [&](int c) { return was[c]; });
    const auto [min, mid, max] = order;
    // A grey pixel must leave here, since the division below would be by zero.
    if (was[0] == now[0] || was[1] == now[1] || was[2] == now[2] || was[min] == was[max]) return now;
    const float way = float(was[mid] - was[min]) * (now[max] - now[min]) / (was[max] - was[min]);
    const auto [low, high] = std::minmax({was[mid], now[mid]});
    now[mid] = std::clamp(now[min] + int32_t(way + 0.5f), low, high);
    return now;
}

}  // namespace pixora::testing
