/*
 * Compares the histogram with a slow count that blends each pixel in doubles and shares no code
 * with the tables and kernels under test. A second test feeds bad limits, angles, places and
 * pointers and checks the result codes, along with the zero counts wherever the record could be
 * cleared.
 */
#include "effects/tone/histogram.h"

#include <cmath>

#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;
using Counts = std::array<std::array<uint32_t, 256>, 4>;  // blue, green, red, largest

// Ordered like the samples of a pixel, so that channel c of a pixel belongs to table c.
Counts CountsOf(const HistogramDist& dist) {
    return {std::to_array(dist.nBlue), std::to_array(dist.nGreen), std::to_array(dist.nRed),
            std::to_array(dist.nLuminance)};
}

HRESULT Count(const PixelBuffer& buffer, const CropRegion& region, HistogramDist* dist, bool bMerge = false) {
    CHistogramSetting setting;
    static_cast<CropRegion&>(setting) = region;
    setting.pHistogramDist = dist;
    return CHistogram().GetHistogram(buffer, setting, bMerge);
}

Counts NaiveCounts(const PixelBuffer& buffer, const CropRegion& region, bool bGamma, bool bMerge) {
    // Whole turns fall to exactly 0, so 720 degrees must count like a straight rectangle.
    const double theta = std::fmod(region.fAngle, 360) * 3.141592654 / 180;
    Counts counts{};
    for (int32_t p = 0; p < region.nWidth * region.nHeight; ++p) {
        const int32_t column = p % region.nWidth, row = p / region.nWidth;
        // The border repeats on all sides: the maximum with 0 handles the left and upper edge, the
        // minimum in the lambda below the other two.
        const double x = std::max(region.nLeft + column * std::cos(theta) + row * std::sin(theta), 0.0);
        const double y = std::max(region.nTop - column * std::sin(theta) + row * std::cos(theta), 0.0);
        int32_t largest = 0;
        for (int32_t c = 0; c < 3; ++c) {
            const auto at = [&](int32_t dx, int32_t dy) -> double {
                return buffer.At(std::min(int32_t(x) + dx, buffer.nWidth - 1),
                                 std::min(int32_t(y) + dy, buffer.nHeight - 1))[c];
            };
            const double fx = x - std::floor(x), fy = y - std::floor(y);
            // Rounded to a whole sample before the level is chosen, because SampleLevels takes
            // 16-bit samples.
            const double v = std::round(
                std::lerp(std::lerp(at(0, 0), at(1, 0), fx), std::lerp(at(0, 1), at(1, 1), fx), fy));
            // The ROMM curve written out: a line of slope 16 near black, then a power of 1 / 1.8.
            // The two meet at about 0.03125. Without gamma, dividing by 256 and cutting off equals
            // a shift by 8.
            const double encoded = v / 65535 < 0.001953 ? 16 * v / 65535 : std::pow(v / 65535, 1 / 1.8);
            const auto level = static_cast<int32_t>(bGamma ? 255 * encoded + 0.5 : v / 256);
            ++counts[c][level];
            largest = std::max(largest, level);
        }
        ++counts[3][largest];
    }
    for (int32_t i = 0; bMerge && i < 256; ++i) {
        counts[0][i] = counts[1][i] = counts[2][i] = std::max({counts[0][i], counts[1][i], counts[2][i]});
    }
    return counts;
}

TEST(Histogram, Setting) {
    ExpectSettingWorks<CHistogramSetting>({.nRead = 28});
}

TEST(Histogram, EqualsANaiveCount) {
    GuardedPlane<uint16_t> picture(120, 110);
    // A window of 101 x 97 pixels within larger noise. A read past its edge would find other noise
    // instead of the repeated border and change the counts.
    const PixelBuffer view = BufferOf(picture.FillWithNoise().View()).Sub({3, 2, 104, 99});
    // The second reaches one pixel over both edges, the last one over the upper edge.
    constexpr CropRegion kRegions[] = {
        {0, 0, 0, 101, 97}, {720, 40, 50, 62, 48}, {30, 5, 40, 61, 43}, {30, 5, 29, 61, 43}};
    // In the last region the upper right corner lies at row 29 - 60 * sin 30° = -1, so the upper
    // border must repeat.
    for (const CropRegion& region : kRegions) {
        for (const bool bGamma : {false, true}) {
            for (const bool bMerge : {false, true}) {
                const Counts expected = NaiveCounts(view, region, bGamma, bMerge);
                ExpectSameInEveryWay([&] {
                    // The 9 shows that counts left in the record are cleared and not added to.
                    HistogramDist dist{.nRed = {9}, .bGammaEncode = bGamma};
                    return Count(view, region, &dist, bMerge) == S_OK && CountsOf(dist) == expected &&
                           dist.nTotal == 101 * 97 && dist.nPeakGreen == std::ranges::max(expected[1]);
                });
            }
        }
    }
}

TEST(Histogram, RefusesBadInputWithAllCountsZero) {
    GuardedPlane<uint16_t> picture(20, 10);
    const PixelBuffer buffer = BufferOf(picture.FillWithNoise().View());
    // The buffer is 20 x 10. A width of 21 would still pass, but 22 reaches two columns too far.
    // Turned by 30 degrees from 0, 0, the upper right corner rises 9.5 rows above the edge. 3e38
    // is finite, so it passes the angle check and fails at the corners. The last case lies outside
    // but is empty, hence S_OK.
    constexpr struct {
        CropRegion region;
        uint32_t nUpperLimit;
        HRESULT hr;
    } kCases[] = {{{0, 0, 0, 20, 10}, 256, E_INVALIDARG},
                  {{NAN, 0, 0, 5, 5}, 255, E_INVALIDARG},
                  {{INFINITY, 0, 0, 5, 5}, 255, E_INVALIDARG},
                  {{0, 0, 0, 22, 10}, 255, E_FAIL},
                  {{0, -1, 0, 5, 5}, 255, E_FAIL},
                  {{0, INT32_MAX, 0, 5, 5}, 255, E_FAIL},
                  {{0, INT32_MIN, 0, 5, 5}, 255, E_FAIL},
                  {{30, 0, 0, 20, 10}, 255, E_FAIL},
                  {{3e38f, 0, 0, INT32_MAX, 5}, 255, E_FAIL},
                  {{0, 99, 99, 0, 5}, 255, S_OK}};
    for (const auto& c : kCases) {
        HistogramDist dist{.nRed = {9}, .nUpperLimit = c.nUpperLimit};
        EXPECT_EQ(Count(buffer, c.region, &dist), c.hr) << &c - kCases;
        EXPECT_EQ(CountsOf(dist), Counts{});
    }
    // A buffer without memory and a missing record are refused before anything is cleared, so only
    // the result is checked.
    HistogramDist dist;
    EXPECT_EQ(Count({}, {0, 0, 0, 5, 5}, &dist), E_POINTER);
    EXPECT_EQ(Count(buffer, {0, 0, 0, 5, 5}, nullptr), E_POINTER);
}

}  // namespace
}  // namespace pixora
