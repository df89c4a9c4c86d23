/*
 * Runs the interpolation functions through one common signature, so that a single set of checks
 * covers them. An adapter turns a position into the arguments a function expects and returns four
 * samples; kForms pairs each adapter with a name for messages and a flag for cubic forms. The
 * tests loop over this table and compare with the stored samples, the range of the neighbours or a
 * curve computed in double precision. Separate tests call functions directly where rounding,
 * alpha, 32-bit planes or null pointers matter. The last one runs a whole rotation kernel between
 * guarded planes.
 */
#include "pixel/interpolate.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>

#include "pixel/interpolate_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;
using Pixel = std::array<uint16_t, 4>;

constexpr int32_t kWidth = 9;
constexpr int32_t kHeight = 7;
// Four different values, so that a stray write shows. Adapters that fill only channels 0 to 2 must
// still hand back 14 in the fourth place.
constexpr Pixel kUntouched{11, 12, 13, 14};

// Every form as a function of one position. The second pixel of a pair lies at (4, 3), away from the border.
struct Form {
    const char* name;
    bool cubic;
    Pixel (*sample)(Plane<const uint16_t>, double, double);
};

// Calls a one-channel function three times, moving the source pointer and the output by one sample
// each time. Tension is an empty pack or float: empty, the last argument vanishes; with float,
// 0.5f is passed.
template <auto kFunction, class... Tension>
Pixel OneChannel(Plane<const uint16_t> p, double x, double y) {
    Pixel out = kUntouched;
    const auto stride = static_cast<int32_t>(p.stride);
    for (int c = 0; c < 3; ++c)
        kFunction(p.first + c, p.width, p.height, 4, stride, x, y, &out[c], Tension{0.5f}...);
    return out;
}

// One call writes the same channel of two pixels, at out[c] and out[c + 4]. After the loop out[6]
// is therefore channel 2 of the second pixel, which must equal the stored sample because (4, 3) is
// a whole position. A picture used here needs at least 5 by 4 pixels.
template <auto kFunction, class... Tension>
Pixel ChannelPair(Plane<const uint16_t> p, double x, double y) {
    uint16_t out[8] = {11, 12, 13, 14};
    const float positions[] = {static_cast<float>(x), static_cast<float>(y), 4.0f, 3.0f};
    const auto stride = static_cast<int32_t>(p.stride);
    for (int c = 0; c < 3; ++c)
        kFunction(p.first + c, p.width, p.height, 4, stride, positions, out + c, Tension{0.5f}...);
    EXPECT_EQ(p.At(4, 3)[2], out[6]);
    return {out[0], out[1], out[2], out[3]};
}

template <auto kFunction, class... Tension>
Pixel OnePixel(Plane<const uint16_t> p, double x, double y) {
    Pixel out = kUntouched;
    kFunction(p.first, p.width, p.height, static_cast<int32_t>(p.stride), x, y, out.data(), Tension{0.5f}...);
    return out;
}

// Here one call fills both pixels, the first in out[0] to out[3], the second from out[4] on.
// Positions narrow to float, so tests that demand exact results must use coordinates a float can
// hold.
template <auto kFunction, class... Tension>
Pixel PixelPair(Plane<const uint16_t> p, double x, double y) {
    uint16_t out[8] = {11, 12, 13, 14};
    const float positions[] = {static_cast<float>(x), static_cast<float>(y), 4.0f, 3.0f};
    kFunction(p.first, p.width, p.height, static_cast<int32_t>(p.stride), positions, out, Tension{0.5f}...);
    EXPECT_EQ(p.At(4, 3)[2], out[6]);
    return {out[0], out[1], out[2], out[3]};
}

constexpr Form kForms[] = {
    {"InterpolateBilinearChannel", false, OneChannel<&InterpolateBilinearChannel>},
    {"InterpolateBilinearChannelF", false, OneChannel<&InterpolateBilinearChannelF>},
    {"InterpolateBilinearChannelPair", false, ChannelPair<&InterpolateBilinearChannelPair>},
    {"InterpolateBilinearPixel", false, OnePixel<&InterpolateBilinearPixel>},
    {"InterpolateBilinearPixel_SSE41", false, PixelPair<&InterpolateBilinearPixel_SSE41>},
    {"InterpolateBicubicPixel", true, OneChannel<&InterpolateBicubicPixel, float>},
    {"InterpolateSpline", true, ChannelPair<&InterpolateSpline, float>},
    {"InterpolatePixel", true, OnePixel<&InterpolatePixel, float>},
    {"InterpolateSplinePixel", true, PixelPair<&InterpolateSplinePixel, float>},
};

// Includes the border pixels, where a cubic form lacks some of its 4 by 4 neighbours. Alpha is not
// compared, since some forms leave it alone.
TEST(Interpolate, WholePositionsReturnTheSample) {
    const auto picture = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise();
    for (const Form& form : kForms) {
        for (int32_t y = 0; y < kHeight; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                const Pixel out = form.sample(picture.View(), x, y);
                for (int c = 0; c < 3; ++c) {
                    ASSERT_EQ(picture.View().At(x, y)[c], out[c]) << form.name << ' ' << x << ' ' << y;
                }
            }
        }
    }
}

// The smallest and the largest of the pixels around a position, whose coordinates are first moved inside.
std::pair<uint16_t, uint16_t> NeighbourRange(Plane<const uint16_t> p, double x, double y, int channel) {
    // Starts as an empty range, so the first sample sets both ends. At a whole position floor and
    // ceil agree, and the range shrinks to one value; at x = -0.5 both columns become 0.
    std::pair<uint16_t, uint16_t> range{65535, 0};
    for (const double ny : {std::floor(y), std::ceil(y)}) {
        for (const double nx : {std::floor(x), std::ceil(x)}) {
            const uint16_t sample = p.At(static_cast<int32_t>(std::clamp(nx, 0.0, p.width - 1.0)),
                                         static_cast<int32_t>(std::clamp(ny, 0.0, p.height - 1.0)))[channel];
            range = {std::min(range.first, sample), std::max(range.second, sample)};
        }
    }
    return range;
}

TEST(Interpolate, BilinearLiesBetweenNeighboursOrIsOutside) {
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    const auto picture = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise(3);
    std::vector<double> places{-kInfinity, kInfinity, std::nan(""), 1e20};
    // Steps of 1/8 are exact in binary, so forms that take float see the same place as
    // NeighbourRange does.
    for (double place = -3; place <= kWidth + 3; place += 0.125) places.push_back(place);
    for (const Form& form : kForms) {
        for (const double y : places) {
            for (const double x : places) {
                // Comparisons with not-a-number are false, so it counts as outside, like the
                // infinities and 1e20. NeighbourRange is thus never asked to turn such values into
                // indices. Outside, the only accepted sample is 32768.
                const bool inside = x > -1 && x < kWidth && y > -1 && y < kHeight;
                // A cubic curve may overshoot its neighbours, so cubic forms are held to this
                // range only where the 4 by 4 samples do not fit: x outside [1, 7) or y outside
                // [1, 5). Written as a negation, it also holds for not-a-number.
                const bool nearBorder = !(x >= 1 && x < kWidth - 2 && y >= 1 && y < kHeight - 2);
                if (form.cubic && !nearBorder) continue;
                const Pixel out = form.sample(picture.View(), x, y);
                for (int c = 0; c < 3; ++c) {
                    const auto [low, high] = inside ? NeighbourRange(picture.View(), x, y, c)
                                                    : std::pair<uint16_t, uint16_t>{32768, 32768};
                    ASSERT_TRUE(out[c] >= low && out[c] <= high) << form.name << ' ' << x << ' ' << y;
                }
            }
        }
    }
}

// Straight from the curve, in double precision.
double Cubic(const double (&p)[4], double t) {
    // The slope at each inner point is a quarter of the difference between the points on either
    // side. This must stay in step with the 0.5f that the adapters pass as tension.
    const double m1 = 0.25 * (p[2] - p[0]), m2 = 0.25 * (p[3] - p[1]);
    return (2 * t * t * t - 3 * t * t + 1) * p[1] + (3 * t * t - 2 * t * t * t) * p[2] +
           (t * t * t - 2 * t * t + t) * m1 + (t * t * t - t * t) * m2;
}

// Interpolates four rows along x, then their results along y, and clamps only at the end. Reads
// columns ix - 1 to ix + 2 without a check, so x must lie in [1, width - 2), and y likewise. At x
// = 6.9 it reads columns 5 to 8, the last of nine.
double CubicAt(Plane<const uint16_t> picture, double x, double y, int channel) {
    const auto ix = static_cast<int32_t>(x), iy = static_cast<int32_t>(y);
    double rows[4];
    for (int j = 0; j < 4; ++j) {
        double row[4];
        for (int i = 0; i < 4; ++i) row[i] = picture.At(ix - 1 + i, iy - 1 + j)[channel];
        rows[j] = Cubic(row, x - ix);
    }
    return std::clamp(Cubic(rows, y - iy), 0.0, 65535.0);
}

TEST(Interpolate, CubicFollowsTheCurve) {
    const auto picture = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise(4);
    for (const Form& form : kForms) {
        if (!form.cubic) continue;
        for (double y = 1; y < kHeight - 2; y += 0.17) {
            for (double x = 1; x < kWidth - 2; x += 0.13) {
                const Pixel out = form.sample(picture.View(), x, y);
                for (int c = 0; c < 3; ++c) {
                    // A form that truncates may lie almost 1 below the exact value; the extra 0.01
                    // is for single precision.
                    ASSERT_NEAR(CubicAt(picture.View(), x, y, c), out[c], 1.01)
                        << form.name << ' ' << x << ' ' << y;
                }
                ASSERT_EQ(kUntouched[3], out[3]) << form.name;
            }
        }
    }
}

TEST(Interpolate, RoundsHalvesByTheRuleOfEachForm) {
    GuardedPlane<uint16_t> picture(5, 4);
    // Twelve samples are the three pixels of columns 2 to 4. At x = 1.5 the four columns are 0, 0,
    // 65535, 65535: both slopes are equal and cancel at the middle, so cubic and bilinear alike
    // arrive at 32767.5. Only the direct InterpolateBicubicPixel call goes up to 32768; the others
    // must give 32767.
    for (int32_t y = 0; y < 4; ++y) std::fill_n(picture.View().At(2, y), 12, uint16_t{65535});
    const auto view = std::as_const(picture).View();
    const auto stride = static_cast<int32_t>(view.stride);
    uint16_t out[8] = {};
    InterpolateBicubicPixel(view.first, 5, 4, 4, stride, 1.5, 1, out, 0.5f);
    EXPECT_EQ(32768, out[0]);
    const float positions[] = {1.5f, 1.0f, 1.5f, 1.0f};
    InterpolateSplinePixel(view.first, 5, 4, stride, positions, out, 0.5f);
    EXPECT_EQ(32767, out[0]);
    EXPECT_EQ(32767, out[4]);
    for (const Form& form : kForms) {
        if (form.cubic) continue;
        EXPECT_EQ(32767, form.sample(view, 1.5, 1)[0]) << form.name;
    }
}

TEST(Interpolate, PixelPairInterpolatesAlphaAndMakesItOpaqueOutside) {
    auto picture = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise();
    picture.At(0, 2, 3) = 1000;
    picture.At(1, 2, 3) = 2000;
    // The first position lies halfway between the two alphas set above, hence 1500. The second, at
    // x = -1, is just outside, as only x > -1 counts as inside.
    const float positions[] = {0.5f, 2.0f, -1.0f, 2.0f};
    uint16_t out[8] = {};
    const auto view = picture.View();
    InterpolateBilinearPixel_SSE41(view.first, kWidth, kHeight, static_cast<int32_t>(view.stride), positions,
                                   out);
    EXPECT_EQ(1500, out[3]);
    EXPECT_EQ((Pixel{32768, 32768, 32768, 65535}), (Pixel{out[4], out[5], out[6], out[7]}));
}

TEST(Interpolate, PlaneOf32BitValuesTruncatesTowardsZero) {
    const int32_t plane[] = {-3, 0, 32767, 32767};
    struct Case {
        double x, y;
        int32_t expected;
    };
    // Halfway between -3 and 0 is -1.5, which gives -1, where rounding down would give -2. At x =
    // 1.5 the missing column repeats the last one, so 0 and 32767 give 16383.5, cut to 16383. The
    // last two cases lie outside: the call still succeeds but leaves the 99 in place.
    for (const Case& c : {Case{0.5, 0, -1}, {0.5, 1, 32767}, {1.5, 0.5, 16383}, {-1, 0, 99}, {0, 2, 99}}) {
        int32_t out = 99;
        EXPECT_EQ(S_OK, InterpolateBilinearPixelBGRA8(plane, 2, 2, 1, 2, c.x, c.y, &out));
        EXPECT_EQ(c.expected, out) << c.x << ' ' << c.y;
    }
}

// Takes away the source, the output or the positions in turn, while the other pointers stay valid.
TEST(Interpolate, MissingPointersAreRefused) {
    uint16_t pixels[8] = {};
    const float positions[4] = {};
    EXPECT_EQ(E_POINTER, InterpolatePixel(nullptr, 1, 1, 4, 0, 0, pixels, 0.5f));
    EXPECT_EQ(E_POINTER, InterpolateBicubicPixel(pixels, 1, 1, 4, 4, 0, 0, nullptr, 0.5f));
    EXPECT_EQ(E_POINTER, InterpolateSplinePixel(pixels, 1, 1, 4, nullptr, pixels, 0.5f));
    EXPECT_EQ(E_POINTER, InterpolateSpline(pixels, 1, 1, 4, 4, positions, nullptr, 0.5f));
}

TEST(Interpolate, SameBytesInEveryWay) {
    const auto source = GuardedPlane<uint16_t>(211, 103).FillWithNoise();
    const auto rotate = [&](auto kernel) {
        testing::ExpectSameInEveryWay([&] {
            // A new plane for each run, so that pixels left by one way cannot hide what another
            // fails to write.
            GuardedPlane<uint16_t> result(200, 100);
            EXPECT_EQ(S_OK, kernel(source.View(), result.View(), Turn{15.3f, -9.1f, 0.992546f, 0.121869f},
                                   Region{}));
            EXPECT_TRUE(result.GuardsIntact());
            return result;
        });
    };
    rotate(RegionKernel<Split::Rows, INSTRUCTION_SETS(Rotate<false>)>::Run);
    rotate(RegionKernel<Split::Rows, INSTRUCTION_SETS(Rotate<true>)>::Run);
}

}  // namespace
}  // namespace pixora
