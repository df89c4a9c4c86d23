/*
 * Checks CImageStretch against results that are found another way: a window against the whole
 * stretch, the curves against a slow sum in double precision, area means against plain arithmetic,
 * and a region against a copy cut out by hand. Describe turns a GuardedPlane into the descriptor
 * that the calls take, and Stretched runs one stretch into a new plane and looks at its guards.
 * The last test covers refused input and failing memory, where the destination must stay as it
 * was.
 */
#include "pixel/image_stretch.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;

constexpr StretchMode kModes[] = {MV_STRETCH_IPP_LINEAR, MV_STRETCH_IPP_CUBIC, MV_STRETCH_IPP_SUPER,
                                  MV_STRETCH_IPP_LANCZOS};

// The descriptor points into the plane, which must outlive it. The plane's stride counts samples
// and the descriptor's counts bytes, so 300 samples of uint16_t become 600. A step of 4 is
// described as BGRA, another one as grey.
template <class Sample>
BufferData Describe(GuardedPlane<Sample>& picture) {
    const auto view = picture.View();
    BufferData data;
    data.pBuffer = reinterpret_cast<uint8_t*>(view.first);
    data.nWidth = view.width;
    data.nHeight = view.height;
    data.nStride = static_cast<int32_t>(view.stride * sizeof(Sample));
    data.ePixelFormat = view.step == 4 ? (sizeof(Sample) == 1 ? PF_BGRA32 : PF_BGRA64)
                                       : (sizeof(Sample) == 1 ? PF_GRAY8 : PF_GRAY16);
    return data;
}

// Uses EXPECT because the fatal ASSERT forms need a function that returns void. After a failed
// stretch the plane is still returned, and the caller goes on to compare it.
template <class Sample>
GuardedPlane<Sample> Stretched(GuardedPlane<Sample>& source, int32_t width, int32_t height, int32_t mode) {
    GuardedPlane<Sample> result(width, height, source.View().step, 7);
    EXPECT_EQ(S_OK, CImageStretch().StretchImage(Describe(source), Describe(result), mode));
    EXPECT_TRUE(result.GuardsIntact());
    return result;
}

// At equal size the centre of column x lands on (x + 0.5) * 37 / 37 - 0.5 = x. Each curve is 1
// there and 0 at whole distances, and the covered area is one pixel, so even noise must come back
// bit for bit.
template <class Sample>
void ExpectSameSizeUnchanged(int32_t channels) {
    auto source = GuardedPlane<Sample>(37, 23, channels, 7).FillWithNoise();
    for (const StretchMode mode : kModes) {
        EXPECT_TRUE(Stretched(source, 37, 23, mode) == source) << "mode " << mode << ", " << sizeof(Sample);
    }
}

// Compares three windows with the same rectangles of the whole: the first pixel, a 7 x 7 block
// inside, and the last row from column 5 on. The stretched picture must be at least 10 x 9 for the
// block to fit.
template <class Sample>
void ExpectWindowsOfTheWhole(int32_t channels, int32_t width, int32_t height) {
    auto source = GuardedPlane<Sample>(37, 23, channels).FillWithNoise();
    for (const StretchMode mode : kModes) {
        auto whole = Stretched(source, width, height, mode);
        for (const MVRECT rect : {MVRECT{0, 0, 1, 1}, {3, 2, 10, 9}, {5, height - 1, width, height}}) {
            const StretchWindow window{37, 23, width, height, rect, mode};
            GuardedPlane<Sample> part(rect.Width(), rect.Height(), channels), expected = part;
            for (int32_t y = 0; y < rect.Height(); ++y) {
                // The count is in samples, so the width is multiplied by the channels.
                std::copy_n(&whole.At(rect.left, rect.top + y), rect.Width() * channels, &expected.At(0, y));
            }
            // The source is cut down to what the window needs, while the window still carries the
            // full 37 x 23.
            const HostRows read = HostRows(Describe(source)).Sub(window.SourceRect());
            EXPECT_EQ(S_OK, CImageStretch().StretchImage(read, Describe(part), window));
            EXPECT_TRUE(part == expected) << "mode " << mode << ", from column " << rect.left;
            // The uncut source has the wrong size for a window. This holds only while SourceRect
            // is smaller than 37 x 23 for each rectangle above; one that needs the whole source
            // would be accepted.
            EXPECT_EQ(E_INVALIDARG, CImageStretch().StretchImage(Describe(source), Describe(part), window));
        }
    }
}

// From 37 x 23 these sizes grow both ways, shrink both ways, and grow across while they shrink
// down.
TEST(ImageStretch, AWindowHasTheBytesOfTheWhole) {
    ExpectWindowsOfTheWhole<uint8_t>(1, 75, 46);
    ExpectWindowsOfTheWhole<uint16_t>(1, 15, 11);
    ExpectWindowsOfTheWhole<uint16_t>(4, 53, 14);
}

TEST(ImageStretch, SameSizeReturnsTheInput) {
    ExpectSameSizeUnchanged<uint8_t>(1);
    ExpectSameSizeUnchanged<uint8_t>(4);
    ExpectSameSizeUnchanged<uint16_t>(1);
    ExpectSameSizeUnchanged<uint16_t>(4);
}

TEST(ImageStretch, FlatPlaneStaysFlat) {
    // 65533 lies just below the top of the range, so weights that sum to slightly more than one
    // show up as 65534 or 65535 and are not hidden by saturation.
    GuardedPlane<uint16_t> source(301, 97, 1, 0);
    for (int32_t y = 0; y < 97; ++y) std::fill_n(source.View().Row(y), 301, uint16_t{65533});
    for (const StretchMode mode : kModes) {
        for (const auto& [width, height] : {std::pair{1, 1}, {100, 33}, {302, 96}, {1000, 500}}) {
            const auto result = Stretched(source, width, height, mode);
            for (int32_t y = 0; y < height; ++y) {
                const uint16_t* row = result.View().Row(y);
                ASSERT_TRUE(std::all_of(row, row + width, [](uint16_t v) { return v == 65533; }))
                    << "mode " << mode << ", " << width << " x " << height;
            }
        }
    }
}

// A step of 1000 / 300 source pixels on a slope of 60 adds 200 a column. Column 0 lies at 0.5 * 10
// / 3 - 0.5 = 1.1667, which gives 70, and column 299 at 997.8333, which gives 59870. Aligning the
// corners instead of the centres would start at 0.
TEST(ImageStretch, LinearRampKeepsItsPlace) {
    GuardedPlane<uint16_t> source(1000, 1, 1);
    for (int32_t x = 0; x < 1000; ++x) source.At(x, 0) = static_cast<uint16_t>(60 * x);
    for (const int32_t mode : {0, 7}) {  // unknown modes are linear
        auto result = Stretched(source, 300, 1, mode);
        EXPECT_EQ(70, result.At(0, 0));
        EXPECT_EQ(270, result.At(1, 0));
        EXPECT_EQ(470, result.At(2, 0));
        EXPECT_EQ(59870, result.At(299, 0));
    }
}

// The weighted mean of the samples around a position, edges repeated.
double NaiveSample(GuardedPlane<uint16_t>& source, double x, double y, int reach, double (*weight)(double)) {
    const auto view = source.View();
    // Positions can be negative, where a cast would round towards zero: with 41 columns stretched
    // to 100, column 0 lies at -0.295 and needs left = -1.
    const auto left = static_cast<int32_t>(std::floor(x)), top = static_cast<int32_t>(std::floor(y));
    double sum = 0, weights = 0;
    // Takes 2 * reach samples each way: with reach 2, x = 5.3 reads columns 4 to 7.
    for (int32_t j = top - reach + 1; j <= top + reach; ++j) {
        for (int32_t i = left - reach + 1; i <= left + reach; ++i) {
            const double w = weight(std::abs(i - x)) * weight(std::abs(j - y));
            // The weight comes from the unclamped place and only the read is clamped, so an edge
            // pixel counts once for each place beyond it.
            sum += w * *view.At(std::clamp(i, 0, view.width - 1), std::clamp(j, 0, view.height - 1));
            weights += w;
        }
    }
    // Lanczos weights do not sum to exactly one, hence the division. The negative parts of the
    // cubic and Lanczos curves can overshoot the range, hence the clamp.
    return std::clamp(sum / weights, 0.0, 65535.0);
}

// The reach stays in source pixels even for the sizes that shrink, so these modes do not average
// the covered area. Super sampling has no such curve and is tested on its own.
TEST(ImageStretch, FollowsTheCurveOfItsMode) {
    struct Case {
        StretchMode mode;
        int reach;
        double (*weight)(double);
    };
    const Case cases[] = {
        {MV_STRETCH_IPP_LINEAR, 1, [](double d) { return 1 - d; }},
        {MV_STRETCH_IPP_CUBIC, 2,
         [](double d) {
             return d < 1 ? 1.5 * d * d * d - 2.5 * d * d + 1 : -0.5 * d * d * d + 2.5 * d * d - 4 * d + 2;
         }},
        {MV_STRETCH_IPP_LANCZOS, 3,
         [](double d) {
             const double a = std::numbers::pi * d;
             // At distance 0 the quotient would be 0 / 0; its limit is 1.
             return d == 0 ? 1 : 3 * std::sin(a) * std::sin(a / 3) / (a * a);
         }},
    };
    auto source = GuardedPlane<uint16_t>(41, 29, 1).FillWithNoise();
    for (const Case& c : cases) {
        for (const auto& [width, height] : {std::pair{16, 10}, {100, 71}, {3, 50}}) {
            auto result = Stretched(source, width, height, c.mode);
            for (int32_t y = 0; y < height; ++y) {
                for (int32_t x = 0; x < width; ++x) {
                    const double expected = NaiveSample(source, (x + 0.5) * 41 / width - 0.5,
                                                        (y + 0.5) * 29 / height - 0.5, c.reach, c.weight);
                    // Rounding to a whole sample accounts for 0.5, which leaves 0.1 for
                    // differences in the arithmetic.
                    ASSERT_NEAR(expected, result.At(x, y), 0.6) << "mode " << c.mode << ' ' << x << ' ' << y;
                }
            }
        }
    }
}

TEST(ImageStretch, SuperSamplingIsTheMeanOfTheArea) {
    auto source = GuardedPlane<uint16_t>(42, 30).FillWithNoise();
    auto half = Stretched(source, 21, 15, MV_STRETCH_IPP_SUPER);
    for (int32_t y = 0; y < 15; ++y) {
        for (int32_t x = 0; x < 21; ++x) {
            for (int c = 0; c < 4; ++c) {
                // Halving both sides makes each result the mean of 2 x 2 pixels. Adding 2 before
                // the division rounds halves up: a sum of 10 gives 3.
                const int sum = source.At(2 * x, 2 * y, c) + source.At(2 * x + 1, 2 * y, c) +
                                source.At(2 * x, 2 * y + 1, c) + source.At(2 * x + 1, 2 * y + 1, c);
                ASSERT_EQ((sum + 2) / 4, half.At(x, y, c)) << x << ' ' << y;
            }
        }
    }
    // Five pixels to two is 2.5 for each result, so the middle one is shared by halves. The second
    // result is (100 / 2 + 150 + 200) / 2.5 = 160.
    GuardedPlane<uint8_t> row(5, 1, 1);
    for (int32_t x = 0; x < 5; ++x) row.At(x, 0) = static_cast<uint8_t>(50 * x);
    auto two = Stretched(row, 2, 1, MV_STRETCH_IPP_SUPER);
    EXPECT_EQ(40, two.At(0, 0));  // (0 + 50 + 100 / 2) / 2.5
    EXPECT_EQ(160, two.At(1, 0));
}

TEST(ImageStretch, RowPointersGiveTheSameBytesInEveryWay) {
    auto source = GuardedPlane<uint16_t>(331, 217).FillWithNoise();
    const BufferData block = Describe(source);
    // The pointers lead into the block itself, so a difference can only come from the way the rows
    // are reached.
    std::vector<uint8_t*> rows(block.nHeight);
    for (int32_t y = 0; y < block.nHeight; ++y)
        rows[y] = block.pBuffer + static_cast<size_t>(block.nStride) * y;
    BufferDataChunk chunk;
    static_cast<BufferLayout&>(chunk) = block;
    chunk.ppBuffer = rows.data();
    for (const StretchMode mode : kModes) {
        for (const auto& [width, height] : {std::pair{123, 79}, {400, 300}}) {
            const auto expected = Stretched(source, width, height, mode);
            testing::ExpectSameInEveryWay([&] {
                // A new destination for each call keeps the bytes of an earlier run from making a
                // later one pass.
                GuardedPlane<uint16_t> result(width, height, 4, 7);
                EXPECT_EQ(S_OK, CImageStretch().StretchImage(chunk, Describe(result), mode));
                return result == expected;
            });
        }
    }
}

TEST(ImageStretch, RegionRepeatsItsOwnEdge) {
    auto source = GuardedPlane<uint8_t>(40, 30, 1).FillWithNoise();
    struct Case {
        ROI region;
        MVRECT inside;  // what of it lies in the mask
    };
    // The first region lies inside the mask. The second begins 4 columns left of it and ends 15
    // rows below, which leaves columns 0 to 4 and rows 25 to 29.
    for (const Case& c : {Case{{7, 5, 20, 11}, {7, 5, 27, 16}}, {{-4, 25, 9, 20}, {0, 25, 5, 30}}}) {
        GuardedPlane<uint8_t> cut(c.region.width, c.region.height, 1);
        for (int32_t y = 0; y < c.region.height; ++y) {
            for (int32_t x = 0; x < c.region.width; ++x) {
                // Clamps to the part inside the region, not to the mask: mask pixels next to the
                // region must not leak into the result.
                cut.At(x, y) = source.At(std::clamp(c.region.x + x, c.inside.left, c.inside.right - 1),
                                         std::clamp(c.region.y + y, c.inside.top, c.inside.bottom - 1));
            }
        }
        for (const StretchMode mode : kModes) {
            GuardedPlane<uint8_t> result(33, 17, 1, 7);
            EXPECT_EQ(S_OK,
                      CImageStretch().StretchImageROI(Describe(source), Describe(result), c.region, mode));
            EXPECT_TRUE(result == Stretched(cut, 33, 17, mode)) << "mode " << mode << ", from " << c.region.x;
        }
    }
}

TEST(ImageStretch, BadInputIsRefusedAndNothingWritten) {
    GuardedPlane<uint8_t> source(8, 8, 4);
    source.FillWithNoise();
    GuardedPlane<uint8_t> result(4, 4, 4);
    const auto untouched = result;
    const BufferData from = Describe(source), to = Describe(result);
    // Takes the descriptor by value, so each case changes one thing in a copy and from and to stay
    // valid.
    const auto with = [](BufferData data, auto change) {
        change(data);
        return data;
    };
    // Only the label changes; size and stride still describe memory that the plane owns.
    const auto grey = [](BufferData& d) { d.ePixelFormat = PF_GRAY8; };
    const CImageStretch stretch;
    // The calls run while the table is filled. The regions at column 8 and row -4 touch the 8 x 8
    // mask without sharing a pixel with it, which must count as outside.
    const HRESULT answers[][2] = {
        {E_FAIL, stretch.StretchImage(with(from, [](auto& d) { d.pBuffer = nullptr; }), to, 0)},
        {E_FAIL, stretch.StretchImage(with(from, [](auto& d) { d.nHeight = 0; }), to, 0)},
        {E_FAIL, stretch.StretchImage(from, with(to, [](auto& d) { d.nWidth = 0; }), 0)},
        {E_FAIL, stretch.StretchImage(PixelBuffer{}, PixelBuffer{}, 0)},
        {E_INVALIDARG, stretch.StretchImage(with(from, [](auto& d) { d.ePixelFormat = PF_BGR24; }), to, 0)},
        {E_INVALIDARG, stretch.StretchImage(with(from, [](auto& d) { d.ePixelFormat = PF_BGR48; }), to, 0)},
        {E_INVALIDARG, stretch.StretchImageROI(from, to, {0, 0, 4, 4}, 0)},
        {E_INVALIDARG, stretch.StretchImageROI(with(from, grey), with(to, grey), {8, 0, 4, 4}, 0)},
        {E_INVALIDARG, stretch.StretchImageROI(with(from, grey), with(to, grey), {0, -4, 4, 4}, 0)},
        {E_FAIL, stretch.StretchImageROI(with(from, grey), with(to, grey), {0, 0, 0, 4}, 0)},
    };
    // The number printed counts values, not cases: two for each row, so 6 means the fourth case.
    for (const auto& [expected, answer] : answers) EXPECT_EQ(expected, answer) << &expected - &answers[0][0];

    platform::FailPagesAfter(0);
    EXPECT_EQ(E_OUTOFMEMORY, stretch.StretchImage(from, to, 0));
    // One comparison at the end covers the refused calls too, because their destinations share
    // this memory.
    EXPECT_TRUE(result == untouched);
}

}  // namespace
}  // namespace pixora
