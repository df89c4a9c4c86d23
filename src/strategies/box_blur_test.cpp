/*
 * Tests the box blurs of CFastBlurStrategy against a brute-force mean, and the promises that
 * callers build on: regions with a margin, bands, copies at radius 0, and failures that leave the
 * output alone. An Operation puts each blur under one signature, so the same templates test them
 * all. Blurred and Naive fill their results with the same noise before they write, so a sample
 * that a blur must leave alone compares equal, and one that it wrongly touches or skips shows up.
 */
#include "strategies/box_blur.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>

#include "platform/pages.h"
#include "runtime/kernel_testing.h"
#include "runtime/memory_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;

// At namespace scope, because the lambdas below become plain function pointers and so cannot
// capture it.
CFastBlurStrategy s_blur;

// One of the blurs under a common signature.
template <class T>
struct Operation {
    int32_t step;  // samples a pixel
    // Colours are averaged over pixels with an alpha other than 0, and alpha is written too. Where
    // this is false, a fourth sample is left as it was.
    bool opaqueOnly;
    HRESULT (*run)(Plane<const T> in, Plane<T> out, int32_t r);
};

const Operation<uint16_t> kOpaque{4, true, [](auto in, auto out, int32_t r) {
                                      return s_blur.BlurARGB_Horizontal(in.first, out.first, in.width,
                                                                        in.height, in.stride, out.stride, r);
                                  }};
const Operation<uint16_t> kColours{4, false, [](auto in, auto out, int32_t r) {
                                       return s_blur.BlurARGB(in.first, out.first, in.width, in.height,
                                                              in.stride, out.stride, r);
                                   }};
// The blur takes a single stride, so input and output must have the same one.
const Operation<uint16_t> kLuminance{1, false, [](auto in, auto out, int32_t r) {
                                         return s_blur.BlurLuminance(in.first, out.first, in.width, in.height,
                                                                     in.stride, r);
                                     }};
const Operation<uint8_t> kAlpha{1, false, [](auto in, auto out, int32_t r) {
                                    return s_blur.BlurAlpha(in.first, out.first, in.width, in.height,
                                                            in.stride, r);
                                }};

template <class T>
GuardedPlane<T> Blurred(const Operation<T>& operation, const GuardedPlane<T>& source, int32_t r) {
    const auto in = source.View();
    auto result = GuardedPlane<T>(in.width, in.height, in.step).FillWithNoise(8);
    // Not an ASSERT, which cannot be used in a function that returns a value.
    EXPECT_EQ(S_OK, operation.run(in, result.View(), r));
    return result;
}

// What Blurred has to answer, computed window by window.
template <class T>
GuardedPlane<T> Naive(const Operation<T>& operation, const GuardedPlane<T>& source, int32_t r) {
    const auto in = source.View();
    // Must be the fill that Blurred uses: for kColours the fourth sample is never written and is
    // compared as noise.
    auto result = GuardedPlane<T>(in.width, in.height, in.step).FillWithNoise(8);
    for (int32_t y = 0; y < in.height; ++y) {
        for (int32_t x = 0; x < in.width; ++x) {
            uint64_t sums[4] = {}, opaqueSums[4] = {};
            uint32_t all = 0, opaque = 0;
            // The window ends at the borders and the divisor shrinks with it: at (0, 0) with
            // radius 2 it has 3 * 3 = 9 pixels, not 25. With radius 1 << 30 the sums y + r and x +
            // r still fit into 32 bits.
            for (int32_t v = std::max(0, y - r); v <= std::min(in.height - 1, y + r); ++v) {
                for (int32_t u = std::max(0, x - r); u <= std::min(in.width - 1, x + r); ++u) {
                    const T* pixel = in.At(u, v);
                    // Alpha is no weight here: a pixel with alpha 1 counts as much as one with
                    // 65535.
                    const bool isOpaque = operation.opaqueOnly && pixel[3] != 0;
                    ++all;
                    opaque += isOpaque;
                    for (int32_t lane = 0; lane < in.step; ++lane) {
                        sums[lane] += pixel[lane];
                        opaqueSums[lane] += isOpaque * pixel[lane];
                    }
                }
            }
            for (int32_t lane = 0; lane < std::min(3, in.step); ++lane) {
                // Without opaqueOnly, opaque stays 0 and the mean of all is taken, which is also
                // the fallback for a window of transparent pixels. Both divisions truncate, as the
                // blur has to.
                result.At(x, y, lane) = static_cast<T>(opaque ? opaqueSums[lane] / opaque : sums[lane] / all);
            }
            // The mean of alpha counts transparent pixels as well, unlike that of the colours.
            if (operation.opaqueOnly) result.At(x, y, 3) = static_cast<T>(sums[3] / all);
        }
    }
    return result;
}

template <class T>
void ExpectExact(const Operation<T>& operation, int32_t width, int32_t height, int32_t r) {
    SCOPED_TRACE(::testing::Message()
                 << width << " x " << height << " x " << operation.step << ", radius " << r);
    // Opaque and transparent areas wider than the smaller windows.
    auto source = GuardedPlane<T>(width, height, operation.step).FillWithNoise(7);
    for (int32_t y = 0; y < height && operation.opaqueOnly; ++y) {
        // Keeps alpha in one of three tiles of 16 x 16 and clears the others: in the first row of
        // tiles, x from 0 to 15 keeps it and 16 to 47 loses it. A window of radius 5 is 11 wide
        // and fits into a cleared tile, which calls for the mean of all; at radius 60 each window
        // also meets tiles that kept theirs.
        for (int32_t x = 0; x < width; ++x) source.At(x, y, 3) *= (x / 16 + y / 16) % 3 == 0;
    }
    const auto expected = Naive(operation, source, r);
    // The slow brute force runs once, outside the callback; only the blur is repeated.
    testing::ExpectSameInEveryWay([&] { return Blurred(operation, source, r) == expected; });
}

TEST(BoxBlur, EqualsBruteForceInEveryWay) {
    struct Case {
        int32_t width, height, radius;
    };
    // After three ordinary sizes come pictures smaller than the window in one or both directions.
    // The last radius has to be lowered to 9, the longer side: column sums for a window of 2^31 +
    // 1 columns would take more than 32 GB for four lanes.
    std::vector<Case> cases{{131, 70, 1}, {143, 61, 5}, {133, 123, 60}, {10, 6, 5},
                            {1, 9, 3},    {200, 4, 9},  {9, 7, 1 << 30}};
    // Width 0 must answer S_OK and write nothing; the others leave each remainder that a loop over
    // 2, 4, 8 or 16 pixels can have.
    for (int32_t width = 0; width <= 17; ++width) cases.push_back({width, 11, 2});
    for (const auto& [width, height, radius] : cases) {
        ExpectExact(kColours, width, height, radius);
        ExpectExact(kOpaque, width, height, radius);
        ExpectExact(kLuminance, width, height, radius);
        ExpectExact(kAlpha, width, height, radius);
    }
}

template <class T>
GuardedPlane<T> White(int32_t width, int32_t height, int32_t step) {
    GuardedPlane<T> plane(width, height, step);
    // ~T{} is computed as an int and gives -1; the cast turns that into 255 or 65535.
    for (int32_t y = 0; y < height; ++y) std::fill_n(plane.View().Row(y), width * step, static_cast<T>(~T{}));
    return plane;
}

// On white, a sum that overflows or a division that is off by one shows at once, because the mean
// has to be the largest value there is. At radius 140 a whole window sums to 281 * 281 * 65535 =
// 5174709135, beyond 2^32.
TEST(BoxBlur, WhiteStaysWhiteWhereSumsPass32Bits) {
    const auto picture = White<uint16_t>(400, 300, 4), plane = White<uint16_t>(400, 300, 1);
    auto colours = Blurred(kColours, picture, 140);
    // BlurARGB leaves the noise in the output's alpha, so white is put there before the
    // comparison.
    for (int32_t y = 0; y < 300; ++y) {
        for (int32_t x = 0; x < 400; ++x) colours.At(x, y, 3) = 65535;
    }
    EXPECT_TRUE(colours == picture);
    EXPECT_TRUE(Blurred(kOpaque, picture, 140) == picture);
    // Radii 90 and 91 lie on both sides of 2^31: 181 * 181 * 65535 = 2146992135 is below it, 183 *
    // 183 * 65535 = 2194701615 above.
    for (const int32_t radius : {90, 91, 140})
        EXPECT_TRUE(Blurred(kLuminance, plane, radius) == plane) << radius;
    EXPECT_TRUE(Blurred(kAlpha, White<uint8_t>(400, 300, 1), 140) == White<uint8_t>(400, 300, 1));
}

// Only the pixel at (1, 1) is opaque, so its colours must come through unchanged although eight
// noisy neighbours share its window. Since the first pixel is transparent, BlurARGB_Horizontal
// lays the means of all first and must then replace them here.
TEST(BoxBlur, TransparentPixelsGiveNoColourBesideOthers) {
    GuardedPlane<uint16_t> source(9, 3);
    source.FillWithNoise();
    for (int32_t y = 0; y < 3; ++y) {
        for (int32_t x = 0; x < 9; ++x) source.At(x, y, 3) = 0;
    }
    std::copy_n(std::array<uint16_t, 4>{100, 20000, 65535, 65535}.data(), 4, &source.At(1, 1));
    auto result = GuardedPlane<uint16_t>(9, 3).FillWithNoise(8);
    EXPECT_EQ(S_OK, kOpaque.run(std::as_const(source).View(), result.View(), 1));
    // Alpha is the mean of all nine: 65535 / 9 = 7281.67, truncated to 7281.
    EXPECT_THAT(std::vector(&result.At(1, 1), &result.At(1, 1) + 4),
                ::testing::ElementsAre(100, 20000, 65535, 7281));
}

template <class T>
void ExpectRegionsEqualTheWhole(const Operation<T>& operation) {
    // A window of 2 * 62 + 1 = 125 rows just fits into the 130 of the picture.
    constexpr int32_t kWidth = 150, kHeight = 130, r = 62;
    const auto source = GuardedPlane<T>(kWidth, kHeight, operation.step).FillWithNoise();
    auto whole = source, part = source;
    ASSERT_EQ(S_OK, operation.run(source.View(), whole.View(), r));
    // Strips and single pixels at the borders, where the margin is cut off on some sides, and one
    // region in the middle.
    for (const MVRECT& region : {MVRECT{0, 0, kWidth, 40},
                                 {0, 0, kWidth, 1},
                                 {0, kHeight - 1, kWidth, kHeight},
                                 {0, 0, 1, kHeight},
                                 {kWidth - 1, 0, kWidth, 1},
                                 {70, 64, 75, 66}}) {
        const int32_t left = std::max(0, region.left - r), top = std::max(0, region.top - r);
        // Narrows a copy of the view and keeps its stride, so the blur works inside the larger
        // buffer. The region {70, 64, 75, 66} becomes columns 8 to 136 and rows 2 to 127.
        const auto withMargin = [&](auto plane) {
            plane.first = plane.At(left, top);
            plane.width = std::min(kWidth, region.right + r) - left;
            plane.height = std::min(kHeight, region.bottom + r) - top;
            return plane;
        };
        part = source;
        ASSERT_EQ(S_OK, operation.run(withMargin(source.View()), withMargin(part.View()), r));
        // Only the region itself is compared. Pixels of the margin miss a part of their window and
        // may differ from the whole.
        for (int32_t y = region.top; y < region.bottom; ++y) {
            const T* const row = &part.At(region.left, y);
            ASSERT_TRUE(std::equal(row, row + region.Width() * operation.step, &whole.At(region.left, y)))
                << region.Width() << " x " << region.Height() << ", row " << y;
        }
    }
}

TEST(BoxBlur, ARegionWithItsMarginEqualsTheWholePicture) {
    ExpectRegionsEqualTheWhole(kColours);
    ExpectRegionsEqualTheWhole(kOpaque);
    ExpectRegionsEqualTheWhole(kLuminance);
    ExpectRegionsEqualTheWhole(kAlpha);
    // (125 - 1) / 2 = 62 still admits the radius, (124 - 1) / 2 = 61 lowers it, and a picture 2
    // wide leaves (2 - 1) / 2 = 0.
    EXPECT_EQ(62, FitBoxRadius(62, 150, 125));
    EXPECT_EQ(61, FitBoxRadius(62, 150, 124));
    EXPECT_EQ(0, FitBoxRadius(62, 2, 130));
}

TEST(BoxBlur, BandsEqualOneCall) {
    const testing::SwitchesRestored restored;
    // Nine rows are the fewest that exceed twice the radius of 4. The last band takes the 3 rows
    // left over and has 12.
    constexpr int32_t kBands = 16, kRows = 9, r = 4;
    const auto source = GuardedPlane<uint16_t>(101, kBands * kRows + 3).FillWithNoise();
    const auto in = source.View();
    for (const InstructionSet set : testing::AvailableInstructionSets()) {
        testing::UseInstructionSet(set);
        for (const bool threaded : {false, true}) {
            auto result = GuardedPlane<uint16_t>(101, in.height).FillWithNoise(8);
            SubSumCache cache;
            // FirstBand has to replace what the finished run left in the cache, or its sums would
            // be added to.
            for (int32_t run = 0; run < 2; ++run) {  // the second one finds the cache of the first
                for (int32_t band = 0; band < kBands; ++band) {
                    // Flips threading for band 5 alone. A continued band must keep the number of
                    // parts that the cache was made with, whatever the worker count is by then.
                    s_bEnableSBMT = threaded != (band == 5);  // any engine of the process may switch it
                    const bool last = band == kBands - 1;
                    const CacheMode mode = band == 0 ? CacheMode::FirstBand
                                           : last    ? CacheMode::LastBand
                                                     : CacheMode::MiddleBand;
                    // Input and output point into the whole picture, because a band also reads
                    // rows above and below its own.
                    EXPECT_EQ(S_OK, s_blur.BlurARGB(in.Row(band * kRows), result.View().Row(band * kRows),
                                                    101, last ? kRows + 3 : kRows, in.stride, in.stride, r,
                                                    &cache, mode));
                }
            }
            EXPECT_TRUE(result == Blurred(kColours, source, r));
        }
    }
    // A middle band without the sums of the band above has nothing to continue from and must fail
    // before it writes.
    SubSumCache empty;
    auto result = source;
    EXPECT_EQ(E_FAIL, s_blur.BlurARGB(in.Row(9), result.View().first, 101, 9, in.stride, in.stride, r, &empty,
                                      CacheMode::MiddleBand));
    EXPECT_TRUE(result == source);
}

template <class T>
void ExpectChecks(const Operation<T>& operation) {
    const auto source = GuardedPlane<T>(40, 30, operation.step).FillWithNoise();
    const auto in = source.View();
    // Radius 0 copies every sample, so even for kColours alpha comes from the source and not from
    // the noise.
    EXPECT_TRUE(Blurred(operation, source, 0) == source);

    const auto before = GuardedPlane<T>(40, 30, operation.step).FillWithNoise(8);
    auto result = before;
    // A view of the right size without memory, so that the null pointer alone is the reason to
    // refuse.
    auto nowhere = result.View();
    nowhere.first = nullptr;
    EXPECT_EQ(E_POINTER, operation.run(nowhere, result.View(), 3));
    EXPECT_EQ(E_POINTER, operation.run(in, nowhere, 3));
    EXPECT_TRUE(result == before);
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        result = before;
        const HRESULT hr = refusal.During([&] { return operation.run(in, result.View(), 3); });
        // A refused allocation may be survived or reported, but the two must agree: a failure
        // leaves the output as it was, a success has written it.
        EXPECT_EQ(FAILED(hr), result == before);
    });
}

TEST(BoxBlur, CopiesAtRadius0AndRefusesWithoutWriting) {
    ExpectChecks(kOpaque);
    ExpectChecks(kColours);
    ExpectChecks(kLuminance);
    ExpectChecks(kAlpha);
    // This blur does not override SetParam, so the answer is that of the base class.
    EXPECT_EQ(E_NOTIMPL, s_blur.SetParam(nullptr));
}

}  // namespace
}  // namespace pixora
