/*
 * Checks the two blur strategies against known answers: tables of expected values, a
 * double-precision model with mirrored edges, and an integer model that rounds after each pass.
 * Made sets the deviation from a radius, the Blur overloads unpack planes into pointers and sizes,
 * and Blurred joins both into a fresh result plane. The output type picks the call: 16-bit samples
 * go through BlurLuminance, 32-bit ones through BlurARGB with its tenfold values. Refusals,
 * failing memory and changed parameters are tested on strategies that are kept between calls.
 */
#include "strategies/gaussian_blur.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "platform/pages.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;

template <class Strategy>
Strategy Made(float radius) {
    Strategy blur;
    // The radius given here shapes the bell, while the radius passed to a blur sets the window.
    // Tests that need the two to differ call Made and Blur themselves.
    const GaussianBlurParam param{1, radius};
    EXPECT_EQ(S_OK, blur.SetParam(&param));
    return blur;
}

HRESULT Blur(CGaussianBlurStrategy& blur, Plane<const uint16_t> in, Plane<uint16_t> out, int32_t r) {
    // Only the stride of the input is passed on, so both planes must be laid out alike.
    return blur.BlurLuminance(in.first, out.first, in.width, in.height, in.stride, r);
}
HRESULT Blur(CGaussianBlurStrategy& blur, Plane<const uint16_t> in, Plane<int32_t> out, int32_t r) {
    return blur.BlurARGB(in.first, out.first, in.width, in.height, in.stride, r);
}

template <class T, class Strategy = CGaussianBlurIppStrategy>
GuardedPlane<T> Blurred(const GuardedPlane<uint16_t>& source, int32_t r) {
    // One radius serves as deviation parameter and as window. Where the plane is too small the
    // strategy lowers the window, yet the deviation stays.
    auto blur = Made<Strategy>(static_cast<float>(r));
    GuardedPlane<T> result(source.View().width, source.View().height, 1);
    EXPECT_EQ(S_OK, Blur(blur, source.View(), result.View(), r));
    return result;
}

GuardedPlane<uint16_t> Flat(int32_t width, int32_t height, uint16_t value) {
    GuardedPlane<uint16_t> plane(width, height, 1);
    for (int32_t y = 0; y < height; ++y) std::fill_n(plane.View().Row(y), width, value);
    return plane;
}

// For radius 2 the neighbour weighs 0.0935 of the centre and the next sample 0.0000765, so the
// centre's share of a row is 1 / 1.1872 = 0.8423. Both passes leave 60000 * 0.8423² = 42570 there,
// 42570 * 0.0935 = 3981 beside it and 372 on the diagonal.
TEST(GaussianBlur, SpreadsAPoint) {
    GuardedPlane<uint16_t> source(9, 9, 1);
    source.At(4, 4) = 60000;
    auto result = Blurred<uint16_t>(source, 2);
    // By distance along the row and across the rows.
    constexpr uint16_t kExpected[4][4] = {{42570, 3981, 3, 0}, {3981, 372, 0, 0}, {3, 0, 0, 0}, {}};
    for (int32_t y = 0; y < 9; ++y) {
        for (int32_t x = 0; x < 9; ++x) {
            // Distances from 3 on share the last row or column of the table, which is zero because
            // the window ends at 2.
            const int32_t across = std::min(3, std::abs(y - 4)), along = std::min(3, std::abs(x - 4));
            EXPECT_EQ(kExpected[across][along], result.At(x, y)) << x << ", " << y;
        }
    }
}

// Normalised weights must give a flat plane back exactly, also at the borders. Values next to
// 65535 would reveal a weight sum slightly off 1, and radius 40 needs 81 samples a side, which the
// height of 83 just allows.
TEST(GaussianBlur, FlatPlanesStayFlat) {
    for (const int32_t r : {0, 1, 2, 7, 15, 40}) {
        for (const uint16_t value : {1, 255, 32769, 65533, 65535}) {
            const auto flat = Flat(131, 83, value);
            EXPECT_TRUE(Blurred<uint16_t>(flat, r) == flat) << "radius " << r << ", value " << value;
            auto tenfold = Blurred<int32_t>(flat, r);
            for (int32_t y = 0; y < 83; ++y) {
                const int32_t* row = tenfold.View().Row(y);
                EXPECT_EQ(131, std::count(row, row + 131, 10 * value))
                    << "radius " << r << ", value " << value;
            }
        }
    }
}

TEST(GaussianBlur, ACornerWithItsMarginEqualsTheWholePicture) {
    // The last pixel's window runs to 9 samples beyond the edge, and these mirror back onto
    // columns 50 to 58. A crop of r + 1 = 10 samples a side therefore holds all that this pixel
    // needs.
    constexpr int32_t r = 9;
    const auto source = GuardedPlane<uint16_t>(60, 40, 1).FillWithNoise();
    auto whole = Blurred<uint16_t>(source, r);
    const auto cornerOf = [&](int32_t side, GuardedPlane<uint16_t>& result) {
        const Plane<const uint16_t> all = source.View();
        result = GuardedPlane<uint16_t>(side, side, 1);
        // The crop is a view into the noise with the stride of the whole plane, so no samples are
        // copied. It ends at the same corner as the source, which makes its mirrored edges there
        // the same.
        return GaussianBlur({all.At(60 - side, 40 - side), side, side, all.stride}, result.View(), r, r);
    };
    GuardedPlane<uint16_t> corner(1, 1);
    ASSERT_EQ(S_OK, cornerOf(r + 1, corner));
    EXPECT_EQ(whole.At(59, 39), corner.At(r, r));
    EXPECT_TRUE(corner.GuardsIntact());
    // With 9 samples a side the mirrored window would reach before the first sample, so the call
    // has to refuse.
    EXPECT_EQ(E_INVALIDARG, cornerOf(r, corner));
}

// Reflects about the edge sample without repeating it: for size 10, index -1 becomes 1 and index
// 10 becomes 8. It reflects once, so an index may lie at most size - 1 outside the plane.
int32_t Mirrored(int32_t i, int32_t size) {
    return i < 0 ? -i : i >= size ? 2 * (size - 1) - i : i;
}

TEST(GaussianBlur, EqualsDoublePrecisionWithMirroredEdges) {
    // The radius shapes the bell, and used is the window that fits. For 10 x 3 with radius 5 the
    // height leaves (3 - 1) / 2 = 1 sample on either side.
    struct Case {
        int32_t width, height, radius, used;
    };
    std::vector<Case> cases{
        {101, 67, 15, 15}, {2100, 5, 2, 2}, {31, 31, 15, 15}, {10, 3, 5, 1}, {3, 3, 1, 1}};
    // Here too the radius asked for sets the deviation, but the planes have no room for it.
    for (int32_t width = 0; width <= 17; ++width) {
        // Widths 0 to 17 cover planes from empty up to several samples wider than the window of 7.
        // Width 5 lowers the radius to 2, and from width 7 on it stays 3.
        cases.push_back({width, 9, 3, std::clamp((width - 1) / 2, 0, 3)});
    }
    for (const auto& [width, height, radius, used] : cases) {
        SCOPED_TRACE(::testing::Message() << width << " x " << height << ", radius " << radius);
        const auto source = GuardedPlane<uint16_t>(width, height, 1).FillWithNoise();
        auto result = Blurred<uint16_t>(source, radius);
        auto tenfold = Blurred<int32_t>(source, radius);
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                double sum = 0, weights = 0;
                for (int32_t v = -used; v <= used; ++v) {
                    for (int32_t u = -used; u <= used; ++u) {
                        // The deviation is the radius divided by 4.354, the root of the constant,
                        // so a sample at distance r along an axis weighs exp(-9.478), about
                        // 0.00008. Dividing by the radius asked for, not the used one, keeps the
                        // bell when the window shrinks. No case has radius 0, which would divide
                        // by zero.
                        const double weight =
                            std::exp(-(u * u + v * v) * 18.956539154052734 / 2 / radius / radius);
                        sum += weight * *source.View().At(Mirrored(x + u, width), Mirrored(y + v, height));
                        weights += weight;
                    }
                }
                // Rounding to the nearest may cost 0.5, and the rest of the tolerance is left for
                // single-precision error. The tenfold result gets more room because that error
                // grows with it.
                ASSERT_NEAR(sum / weights, result.At(x, y), 0.51) << x << ", " << y;
                ASSERT_NEAR(sum / weights * 10, tenfold.At(x, y), 0.8) << x << ", " << y;
            }
        }
        EXPECT_TRUE(result.GuardsIntact() && tenfold.GuardsIntact());
        testing::ExpectSameInEveryWay([&] { return Blurred<uint16_t>(source, radius); });
        testing::ExpectSameInEveryWay([&] { return Blurred<int32_t>(source, radius); });
    }
}

// Sums up the samples inside the plane: weighted sum and weight.
template <class At>
std::array<uint64_t, 2> Weighted(const std::vector<uint64_t>& weights, int32_t place, int32_t size, At at) {
    const auto r = static_cast<int32_t>(weights.size() / 2);
    std::array<uint64_t, 2> result{};
    // Skips what lies outside instead of mirroring it and returns the weight that remains. With
    // the weights 2, 2581, 27601, 2581, 2, place 0 adds up 27601 + 2581 + 2 = 30184.
    for (int32_t k = std::max(-r, -place); k <= std::min(r, size - 1 - place); ++k) {
        result[0] += weights[k + r] * at(place + k);
        result[1] += weights[k + r];
    }
    return result;
}

TEST(GaussianBlur, IntegerWeightsRoundInBothPasses) {
    const std::vector<uint64_t> weights{2, 2581, 27601, 2581, 2};
    constexpr int32_t kWidth = 43, kHeight = 29;
    const auto source = GuardedPlane<uint16_t>(kWidth, kHeight, 1).FillWithNoise();
    GuardedPlane<uint16_t> rows(kWidth, kHeight, 1), expected = rows;
    GuardedPlane<int32_t> tenfold(kWidth, kHeight, 1);
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            const auto [sum, weight] =
                Weighted(weights, x, kWidth, [&](int32_t u) { return *source.View().At(u, y); });
            // Away from the sides the row pass shifts by 15 bits although the weights add up to
            // 32767, so 65535 becomes 65533. Within two samples of a side it divides by the weight
            // that remains.
            rows.At(x, y) = x < 2 || x >= kWidth - 2 ? sum / weight : sum >> 15;
        }
    }
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            const auto [sum, weight] =
                Weighted(weights, y, kHeight, [&](int32_t v) { return rows.At(x, v); });
            expected.At(x, y) = sum / weight;
            // The factor 10 comes before the division, so a tenth survives: an average of 12.7
            // gives 127, not 120.
            tenfold.At(x, y) = 10 * sum / weight;
        }
    }
    testing::ExpectSameInEveryWay(
        [&] { return Blurred<uint16_t, CGaussianBlurStrategy>(source, 2) == expected; });
    EXPECT_TRUE((Blurred<int32_t, CGaussianBlurStrategy>(source, 2) == tenfold));

    // The weights of these radii sum up to more than their share.
    for (const int32_t r : {1, 4, 7, 12}) {
        // With a weight sum of 32769 the shift alone would turn 65535 into 65536, which is 0 in 16
        // bits; white has to stay white.
        const auto white = Flat(60, 40, 65535);
        EXPECT_TRUE((Blurred<uint16_t, CGaussianBlurStrategy>(white, r) == white)) << r;
    }
}

template <class Strategy, class T>
void ExpectChecks() {
    const auto source = GuardedPlane<uint16_t>(40, 30, 1).FillWithNoise();
    const GuardedPlane<T> before(40, 30, 1);
    auto result = before;
    auto blur = Made<Strategy>(3);
    EXPECT_EQ(E_POINTER, Blur(blur, {}, result.View(), 3));
    EXPECT_EQ(E_POINTER, Blur(blur, source.View(), Plane<T>{}, 3));
    // The planes and the strategy exist already, so the failure hits memory that the blur itself
    // asks for. The limit is lifted right after the call, before the later blur that must succeed.
    platform::FailPagesAfter(0);
    EXPECT_EQ(E_OUTOFMEMORY, Blur(blur, source.View(), result.View(), 3));
    platform::FailPagesAfter(-1);
    EXPECT_TRUE(result == before);

    // A strategy that never got parameters has a deviation of 0 and copies. For 32-bit output the
    // copy is tenfold, like the blurred values.
    Strategy withoutDeviation;
    EXPECT_EQ(S_OK, Blur(withoutDeviation, source.View(), result.View(), 3));
    for (int32_t y = 0; y < 30; ++y) {
        for (int32_t x = 0; x < 40; ++x) {
            ASSERT_EQ(*source.View().At(x, y) * (sizeof(T) == 4 ? 10 : 1), result.At(x, y));
        }
    }
}

TEST(GaussianBlur, RefusesWithoutWritingAndCopiesWithoutDeviation) {
    ExpectChecks<CGaussianBlurIppStrategy, uint16_t>();
    ExpectChecks<CGaussianBlurIppStrategy, int32_t>();
    ExpectChecks<CGaussianBlurStrategy, uint16_t>();
    ExpectChecks<CGaussianBlurStrategy, int32_t>();
}

TEST(GaussianBlur, Parameters) {
    auto blur = Made<CGaussianBlurIppStrategy>(2);
    GaussianBlurParam param{2, 9.0f};
    // A refused parameter must leave the earlier one in force. The blur below proves it with
    // 42570, the centre value for radius 2.
    EXPECT_EQ(E_FAIL, blur.SetParam(&param));
    EXPECT_EQ(E_POINTER, blur.SetParam(nullptr));
    GuardedPlane<uint16_t> source(9, 9, 1), result(9, 9, 1);
    source.At(4, 4) = 60000;
    EXPECT_EQ(S_OK, Blur(blur, std::as_const(source).View(), result.View(), 2));
    EXPECT_EQ(42570, result.At(4, 4)) << "the deviation must stay";
    // With a radius of 0 the third member gives the deviation directly, here 1, and the window of
    // the call is 1.
    param = {1, 0.0f, 1.0f};
    EXPECT_EQ(S_OK, blur.SetParam(&param));
    EXPECT_EQ(S_OK, Blur(blur, std::as_const(source).View(), result.View(), 1));
    EXPECT_EQ(12251, result.At(4, 4));  // 60000 / (1 + 2 exp(-1/2))²
    uint8_t mask = 7;
    EXPECT_EQ(E_NOTIMPL, blur.BlurAlpha(&mask, &mask, 1, 1, 1, 1));
    EXPECT_EQ(E_NOTIMPL, blur.BlurARGB_Horizontal(source.View().first, result.View().first, 2, 2, 8, 8, 1));
}

}  // namespace
}  // namespace pixora
