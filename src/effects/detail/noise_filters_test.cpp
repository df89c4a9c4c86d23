/*
 * Checks the engine's own filters on small pictures whose results can be worked out by hand, and
 * the wavelet transform by a round trip. Most pictures are an even grey with one pixel changed,
 * run through Filtered, which calls both operations of a filter. The last test follows which
 * filters CNoiseRemove makes over a series of settings.
 */
#include "effects/detail/noise_filters.h"

#include <gtest/gtest.h>

#include "bridges/companion_testing.h"
#include "effects/detail/dual_tree_wavelet.h"
#include "effects/detail/wavelet_filter.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora::testing {
namespace {

using Pixels = GuardedPlane<uint16_t>;

// Declares the 16-bit samples to be 8-bit values, so that the filters take 255 as the top of the
// range.
PixelBuffer Buffer8(Pixels& pixels) {
    PixelBuffer buffer = BufferOf(pixels.View(), SRGB_SPACE);
    buffer.nColorDepth = 8;
    buffer.nChannelBoundary = 255;
    return buffer;
}

// With the one operation that the filter has.
Pixels Filtered(const MvLumaChromaNoiseRemoveBase& filter, Pixels picture, int32_t nAmount) {
    // The result starts as a copy, so a sample that the filter does not write still equals the
    // picture's.
    Pixels result = picture;
    CNoiseSetting setting;
    setting.nLAmount = setting.nCAmount = nAmount;
    const HRESULT hrLuma = filter.LumaNoiseRemove(Buffer8(picture), Buffer8(result), setting);
    const HRESULT hrChroma = filter.ChromaNoiseRemove(Buffer8(picture), Buffer8(result), setting);
    // E_NOTIMPL is negative and S_OK is zero, so the smaller and the larger answer tell the two
    // apart, whichever operation the filter has.
    EXPECT_EQ(std::min(hrLuma, hrChroma), E_NOTIMPL);
    EXPECT_EQ(std::max(hrLuma, hrChroma), S_OK);
    EXPECT_TRUE(result.GuardsIntact());
    return result;
}

// Alpha is 100 as well. The middle, (20, 20), is farther from each edge than the 12 places that
// the Wiener windows reach together.
Pixels Grey100() {
    Pixels picture(41, 41);
    for (int32_t y = 0; y < 41; ++y) std::fill_n(&picture.At(0, y), 41 * 4, 100);
    return picture;
}

TEST(DualTreeWavelet, InverseGivesThePlaneBackALittleLow) {
    std::minstd_rand random(1);
    for (const auto& [width, height, nLevels] : {std::tuple{48, 48, 4}, {112, 80, 4}, {48, 64, 1}}) {
        WaveletPlane<int16_t> plane(width, height);
        for (int16_t& value : plane.values) value = 16 * (random() % 256);
        const WaveletPlane<int16_t> back = DTCWTInverse(DTCWTForward(plane, nLevels), nLevels);
        double sum = 0;
        for (size_t i = 0; i < plane.values.size(); ++i) {
            // The loss of each value lies between 0 and 18, so no value may come back higher than
            // it was.
            ASSERT_NEAR(plane.values[i] - back.values[i], 9, 9) << i;
            sum += plane.values[i] - back.values[i];
        }
        EXPECT_NEAR(sum / plane.values.size(), 10, 1);
    }
}

TEST(NoiseFilters, WienerPullsALonePixelALittleTowardsItsMean) {
    Pixels picture = Grey100();
    std::fill_n(&picture.At(20, 20), 3, 200);
    Pixels result = Filtered(CWeinerNoiseRemove(), picture, 50);
    // The 5x5 mean is 104 and the variance 11200 - 104 * 104 = 384. The noise level is 25 * 384 /
    // 441 = 21.8, as 25 of the 441 windows hold the pixel. The weight is 384 / 405.8 = 0.946,
    // which gives 104 + 96 * 0.946 = 194.8 before truncation.
    EXPECT_NEAR(result.At(20, 20, 1), 194, 1);
    // Far from the pixel only truncation shows: blue and red drop to 99, while alpha is not
    // written.
    EXPECT_EQ(std::vector(&result.At(1, 1), &result.At(2, 1)), (std::vector<uint16_t>{99, 100, 99, 100}));
    EXPECT_TRUE(Filtered(CWeinerNoiseRemove(), picture, 0) == picture);
}

TEST(NoiseFilters, SimilarityReplacesWhatIsFarEnoughOff) {
    // 133 and 134 lie on either side of the limit at which the pixel loses to a neighbour. Amount
    // 50 goes half the way from 140 to 100.
    for (const auto& [nRed, nAmount, nExpected] :
         {std::tuple{134, 100, 100}, {133, 100, 133}, {140, 50, 120}}) {
        Pixels picture = Grey100();
        // The same red on the border must stay, since border pixels are copied.
        picture.At(20, 20, 2) = picture.At(0, 5, 2) = nRed;
        Pixels result = Filtered(CSimilarityNoiseRemove(), picture, nAmount);
        picture.At(20, 20, 2) = nExpected;
        EXPECT_TRUE(result == picture) << nRed;
    }
}

TEST(NoiseFilters, TakeAnySizeAndLeaveAlpha) {
    const CWeinerNoiseRemove wiener;
    const CMvWaveletNoiseRemove wavelet;
    const CSimilarityNoiseRemove similarity;
    for (const auto pFilter :
         std::array<const MvLumaChromaNoiseRemoveBase*, 3>{&wiener, &wavelet, &similarity}) {
        for (const auto& [width, height] : {std::pair{1, 1}, {5, 70}}) {
            Pixels picture = Pixels(width, height).FillWithNoise(3, 255);
            Pixels result = Filtered(*pFilter, picture, 100);
            for (int32_t i = 0; i < width * height; ++i) {
                const uint16_t* const pixel = &result.At(i % width, i / width);
                EXPECT_LE(*std::max_element(pixel, pixel + 3), 255);
                EXPECT_EQ(pixel[3], picture.At(i % width, i / width, 3));
            }
        }
    }
    // Without the 8-bit declaration of Buffer8 the wavelet filter refuses the picture.
    Pixels deep = Grey100();
    EXPECT_EQ(wavelet.LumaNoiseRemove(BufferOf(deep.View()), BufferOf(deep.View()), {}), E_INVALIDARG);
}

TEST(NoiseFilters, TheFilterTypesChooseWhatGetsReady) {
    const CompanionFolder folder;
    Probe& probe = folder.AddProbe("Draxil3.so");
    Pixels picture = Grey100();
    CNoiseRemove engine;
    CNoiseSetting setting;
    EXPECT_EQ(engine.PreProcessNoiseInfo(Buffer8(picture), setting), S_OK);
    setting.nLAmount = 30;
    setting.nLFilterType = NOISE_FILTER_WIENER;
    EXPECT_EQ(engine.PreProcessNoiseInfo(Buffer8(picture), setting), S_OK);
    EXPECT_FALSE(engine.ChromaFilter());

    setting.nCAmount = 30;
    // 7 names no filter, so colour gets the wavelet filter. Luminance keeps the Wiener filter from
    // the call before.
    setting.nLFilterType = setting.nCFilterType = 7;
    EXPECT_EQ(engine.PreProcessNoiseInfo(Buffer8(picture), setting), S_OK);
    EXPECT_TRUE(dynamic_cast<const CWeinerNoiseRemove*>(engine.LumaFilter()));
    EXPECT_TRUE(dynamic_cast<const CMvWaveletNoiseRemove*>(engine.ChromaFilter()));
    EXPECT_EQ(probe.TakeText(), "");

    setting.nLFilterType = NOISE_FILTER_LIBRARY;
    // The failure of the probe comes back only if the call reaches the library, although
    // nCFilterType is still 7.
    probe.Fail("SetImage");
    EXPECT_EQ(engine.PreProcessNoiseInfo(Buffer8(picture), setting), Probe::kFailure);
}

}  // namespace
}  // namespace pixora::testing
