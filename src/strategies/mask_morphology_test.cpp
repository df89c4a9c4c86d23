/*
 * Compares Morph with a slow reference that visits each neighbour in a disc. The main test runs
 * each case with a separate output and in place, first growing, then shrinking the inverted
 * pattern. The other tests cover extreme radii and failing calls, which must leave the mask as it
 * was.
 */
#include "strategies/mask_morphology.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>

#include "runtime/kernel_testing.h"
#include "runtime/memory_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;

// Size and stride come from the input alone, so the output must have the same layout.
HRESULT Morph(Plane<const uint8_t> in, Plane<uint8_t> out, int32_t r, const MVRECT& rect = {}) {
    return CMaskMorphStrategy().Morph(in.first, out.first, in.width, in.height, in.stride, r, rect);
}

// Grows (r > 0) or shrinks (r < 0) the slow way inside the rectangle.
GuardedPlane<uint8_t> Naive(const GuardedPlane<uint8_t>& source, int32_t r, const MVRECT& rect) {
    const auto in = source.View();
    // Starting from a copy keeps the samples outside the rectangle; neighbours are read from the
    // source, never from samples already changed.
    auto result = source;
    const int32_t reach = std::abs(r);
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        for (int32_t x = rect.left; x < rect.right; ++x) {
            uint8_t& sample = result.At(x, y);
            for (int32_t v = -reach; v <= reach; ++v) {
                for (int32_t u = -reach; u <= reach; ++u) {
                    // For radius 2, the offset (1, 1) gives 2 <= 4 and counts, while (2, 1) gives
                    // 5 and does not.
                    if (u * u + v * v > r * r) continue;
                    const bool inside = x + u >= 0 && x + u < in.width && y + v >= 0 && y + v < in.height;
                    // Growing gains nothing from the 0 outside the plane, but shrinking turns the
                    // outermost r rows and columns to 0.
                    const uint8_t other = inside ? *in.At(x + u, y + v) : 0;
                    sample = r > 0 ? std::max(sample, other) : std::min(sample, other);
                }
            }
        }
    }
    return result;
}

TEST(MaskMorphology, EqualsBruteForceInEveryWay) {
    struct Case {
        int32_t width, height, radius;
        MVRECT rect;  // asked for
        MVRECT area;  // that changes
    };
    // An empty rectangle asks for the whole plane, even {0, 9, 0, 20} with its zero width. One
    // that misses the plane changes nothing, yet a separate output must still equal the source.
    std::vector<Case> cases{
        {97, 61, 1, {}, {0, 0, 97, 61}},
        {97, 61, 2, {0, 9, 0, 20}, {0, 0, 97, 61}},
        {97, 61, 3, {5, 4, 64, 50}, {5, 4, 64, 50}},
        {97, 61, 30, {}, {0, 0, 97, 61}},
        {97, 61, 30, {-7, 40, 20, 99}, {0, 40, 20, 61}},
        {97, 61, 3, {200, 4, 210, 50}, {}},
        {1100, 9, 4, {}, {0, 0, 1100, 9}},
    };
    for (int32_t width = 0; width <= 17; ++width) cases.push_back({width, 7, 3, {}, {0, 0, width, 7}});
    for (const Case& c : cases) {
        // Sparse light samples, so that growing leaves something dark; inverted for shrinking.
        auto source = GuardedPlane<uint8_t>(c.width, c.height, 1).FillWithNoise();
        for (const int32_t radius : {c.radius, -c.radius}) {
            SCOPED_TRACE(::testing::Message() << c.width << " x " << c.height << ", radius " << radius);
            for (int32_t y = 0; y < c.height; ++y) {
                for (int32_t x = 0; x < c.width; ++x) {
                    // With radius 3, one sample in 23 keeps its noise. The second pass skips the
                    // same samples, so it only turns the others from 0 to 255.
                    const bool rare = (x * 31 + y * 17) % (c.radius * c.radius * 2 + 5) == 0;
                    if (!rare) source.At(x, y) = radius > 0 ? 0 : 255;
                }
            }
            const auto expected = Naive(source, radius, c.area);
            testing::ExpectSameInEveryWay([&] {
                auto result = GuardedPlane<uint8_t>(c.width, c.height, 1).FillWithNoise(8), inPlace = source;
                EXPECT_EQ(S_OK, Morph(std::as_const(source).View(), result.View(), radius, c.rect));
                EXPECT_EQ(S_OK, Morph(inPlace.View(), inPlace.View(), radius, c.rect));
                return result == expected && inPlace == expected;
            });
        }
    }
}

TEST(MaskMorphology, HugeRadiiCoverEverything) {
    GuardedPlane<uint8_t> source(20, 10, 1), result(20, 10, 1);
    source.At(19, 9) = 77;
    EXPECT_EQ(S_OK, Morph(std::as_const(source).View(), result.View(), INT_MAX));
    EXPECT_EQ(77, result.At(0, 0));
    // INT_MIN has no positive counterpart in int32_t, so plain negation would overflow.
    EXPECT_EQ(S_OK, Morph(std::as_const(result).View(), source.View(), INT_MIN));
    EXPECT_EQ(0, source.At(10, 5));
}

TEST(MaskMorphology, RefusesWithoutWriting) {
    auto source = GuardedPlane<uint8_t>(20, 10, 1).FillWithNoise();
    const auto before = source;
    EXPECT_EQ(E_INVALIDARG, Morph(source.View(), source.View(), 0));
    EXPECT_EQ(E_INVALIDARG, Morph({nullptr, 20, 10, 25}, source.View(), 2));
    EXPECT_EQ(E_INVALIDARG, Morph(source.View(), {}, 2));
    EXPECT_TRUE(source == before);
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        auto mask = before;
        const HRESULT hr = refusal.During([&] { return Morph(mask.View(), mask.View(), 2); });
        // Checks both directions: failure leaves the mask untouched, and success must have changed
        // it.
        EXPECT_EQ(FAILED(hr), mask == before);
    });
}

}  // namespace
}  // namespace pixora
