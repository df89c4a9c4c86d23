/*
 * Tests the slider tables for smooth curves, for known levels, and for blending between steps. The
 * tables come from the shared sets, mostly with a boundary of 65535; the last test also uses 255
 * to see that the curves scale.
 */
#include "effects/tone/amount_tables.h"

#include <gtest/gtest.h>

#include <vector>

namespace pixora {
namespace {

constexpr AmountSlider kSliders[] = {AmountSlider::BlackPoint, AmountSlider::WhitePoint,
                                     AmountSlider::Exposure, AmountSlider::AutoExposure};

// The fitted pieces meet, and more of an amount goes further: a wrong coefficient would show.
TEST(AmountTables, RiseEvenly) {
    for (const AmountSlider slider : kSliders) {
        const auto tables = AmountTables::Get(slider, 65535);
        // A second request must return the very same set, not an equal one.
        EXPECT_EQ(tables, AmountTables::Get(slider, 65535));
        // Relies on the order of the sliders: the two points come before both exposures, whose
        // curves climb far more steeply near black.
        const int32_t highestRise = slider < AmountSlider::Exposure ? 4 : 130;
        for (int32_t step = -5; step <= 5; ++step) {
            SCOPED_TRACE(testing::Message() << "slider " << static_cast<int>(slider) << ", step " << step);
            const auto response = tables->At(step);
            EXPECT_EQ(response[0], 0u);
            int32_t uneven = 0;
            for (int32_t i = 1; i < 65536; ++i) {
                // Signed, so that a fall shows as a negative number and does not wrap round.
                const int64_t rise = int64_t{response[i]} - response[i - 1];
                uneven += rise < 0 || rise > highestRise;
            }
            EXPECT_EQ(uneven, 0);
            // Step -5 has no lower neighbour to compare with. More black point darkens; more of
            // the others brightens.
            if (step > -5) {
                const bool bBrighter = response[30000] > tables->At(step - 1)[30000];
                EXPECT_EQ(bBrighter, slider != AmountSlider::BlackPoint);
            }
        }
    }
}

TEST(AmountTables, Levels) {
    const struct {
        AmountSlider slider;
        double dSteps;
        uint32_t nSample, nLevel;
    } cases[] = {
        {AmountSlider::WhitePoint, 5, 42598, 65535},
        {AmountSlider::WhitePoint, -5, 65535, 65535},
        {AmountSlider::BlackPoint, 0, 12345, 12345},
        {AmountSlider::BlackPoint, 1, 40, 0},  // the fit starts below 0
        {AmountSlider::Exposure, 1, 10000, 23337},
        {AmountSlider::Exposure, -1, 65535, 65535},
        {AmountSlider::Exposure, -2, 65535, 36674},  // (0.2535 + 0.3061) · 65535
        {AmountSlider::Exposure, -9, 65535, 2553},   // as -5
    };
    for (const auto& c : cases) {
        EXPECT_NEAR(AmountTables::Get(c.slider, 65535)->At(c.dSteps)[c.nSample], c.nLevel, 1) << c.nSample;
    }
}

TEST(AmountTables, BlendNeighboursForAnyBoundary) {
    for (const int32_t boundary : {255, 65535}) {
        const auto tables = AmountTables::Get(AmountSlider::BlackPoint, boundary);
        std::vector<uint32_t> table(boundary + 1);
        tables->Fill(-4.5, table);
        const auto lower = tables->At(-4), upper = tables->At(-5);
        // Halfway, the blend is the mean with halves rounded up: 3 and 4 give 4.
        for (int32_t i = 0; i <= boundary; ++i) ASSERT_EQ(table[i], (lower[i] + upper[i] + 1) / 2);
        // At 0 the blend takes all of the lower entry, which is the sample itself.
        tables->Fill(0, table);
        for (int32_t i = 0; i <= boundary; ++i) ASSERT_EQ(table[i], static_cast<uint32_t>(i));
    }
}

}  // namespace
}  // namespace pixora
