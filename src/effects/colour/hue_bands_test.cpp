/*
 * Checks the weights and the hue table against fixed numbers: both forms of the weights at peaks,
 * between them and at the ends of the circle, then each hue slider alone at its two limits.
 */
#include "effects/colour/hue_bands.h"

#include <gtest/gtest.h>

#include <memory>

namespace pixora {
namespace {

TEST(HueBands, WeighsAHueBetweenTwoPeaks) {
    constexpr struct {
        int32_t nHue, nBand1, nBand2, nWeight1, nWeight2;
        double dWeight1, dWeight2;
    } kCases[] = {
        {0, 0, 1, 1024, 0, 1, 0},
        {3000, 1, 2, 1024, 0, 1, 0},
        {5499, 1, 2, 0, 1023, 1 / 2500.0, 2499 / 2500.0},
        {6500, 2, 3, 768, 256, 0.75, 0.25},
        {10800, 3, 4, 819, 204, 0.8, 0.2},
        {19500, 4, 5, 512, 512, 0.5, 0.5},
        {26600, 5, 6, 204, 819, 0.2, 0.8},
        {28050, 6, 7, 921, 102, 0.9, 0.1},
        {33000, 7, 0, 1024, 0, 1, 0},
        {35999, 7, 0, 0, 1023, 0, 2999 / 3000.0},
    };
    int32_t a, b, nA, nB;
    double dA, dB;
    for (const auto& c : kCases) {
        ASSERT_EQ(S_OK, GetHueWeightINT(c.nHue, a, b, nA, nB));
        EXPECT_EQ((std::array{c.nBand1, c.nBand2, c.nWeight1, c.nWeight2}), (std::array{a, b, nA, nB}));
        ASSERT_EQ(S_OK, GetHueWeight(c.nHue, a, b, dA, dB));
        // The doubles can be compared exactly, because whole numbers of this size are exact and
        // the single division rounds just as the expected value does.
        EXPECT_EQ(std::tuple(c.nBand1, c.nBand2, c.dWeight1, c.dWeight2), std::tuple(a, b, dA, dB));
    }
    EXPECT_EQ(E_INVALIDARG, GetHueWeight(36000, a, b, dA, dB));
    EXPECT_EQ(E_INVALIDARG, GetHueWeightINT(-1, a, b, nA, nB));
}

TEST(HueBands, HueSlidersMoveTheirPeaks) {
    constexpr int32_t kPeaks[] = {0, 3000, 5500, 9500, 16000, 23000, 27500, 33000};
    constexpr int32_t kUp[] = {3000, 6000, 9100, 15350, 22300, 27000, 32450, 35999};
    // One less than the full way down: green goes from 9500 by 3599 to 5901. Red passes 0 and
    // comes out at 33001.
    constexpr int32_t kDown[] = {33001, 1, 2501, 5901, 10151, 16701, 23451, 28051};
    const auto table = std::make_unique<HueTable>();
    for (int32_t band = 0; band < kHueBands; ++band) {
        for (const int32_t nSlider : {100, -100}) {
            std::array<int32_t, kHueBands> nSliders{};
            nSliders[band] = nSlider;
            GenerateHueTable(nSliders, *table);
            for (int32_t i = 0; i < kHueBands; ++i) {
                // The other peaks have to stay, since a band's move runs out at the peaks of its
                // neighbours.
                EXPECT_EQ(i != band ? kPeaks[i] : nSlider > 0 ? kUp[i] : kDown[i], (*table)[kPeaks[i]]);
            }
        }
    }
    // Halfway down each side of red the move is 1500, so 34500 reaches 36000 and wraps to 0.
    GenerateHueTable(std::array{100, 0, 0, 0, 0, 0, 0, 0}, *table);
    EXPECT_EQ(3000, (*table)[1500]);
    EXPECT_EQ(0, (*table)[34500]);
}

}  // namespace
}  // namespace pixora
