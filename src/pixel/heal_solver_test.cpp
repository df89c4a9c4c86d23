#include "pixel/heal_solver.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "pixel/heal_testing.h"
#include "platform/pages.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::HealedSky;

// The exact solution of one colour, by relaxation from the healed patch.
std::vector<double> ExactSolution(const HealedSky& sky, int32_t channel) {
    const int32_t side = sky.side;
    std::vector<double> exact(sky.pixels);
    for (size_t i = 0; i < sky.pixels; ++i) exact[i] = sky.target[4 * i + channel];
    const auto texture = [&](size_t i) { return static_cast<double>(sky.source[4 * i + channel]); };
    const double overshoot = 2 / (1 + std::sin(std::numbers::pi / side));
    for (int32_t sweep = 0; sweep < 4 * side + 100; ++sweep) {
        for (int32_t y = 1; y < side - 1; ++y) {
            for (int32_t x = 1 + (y + sweep) % 2; x < side - 1; x += 2) {
                const size_t i = static_cast<size_t>(side) * y + x;
                if (sky.mask[i] != kHealUnknown) continue;
                double sum = 4 * texture(i);
                for (const size_t j : {i - side, i - 1, i + 1, i + side}) sum += exact[j] - texture(j);
                exact[i] += overshoot * (sum / 4 - exact[i]);
            }
        }
    }
    return exact;
}

TEST(HealSolver, DiscInABrightSkyClosesWithoutARing) {
    for (const int32_t radius : {10, 60, testing::PictureSide(300)}) {
        HealedSky sky(radius);
        const auto before = sky.target;
        ASSERT_EQ(S_OK, sky.Heal());
        const auto exact = ExactSolution(sky, 1);
        double worst = 0;
        for (size_t i = 0; i < sky.pixels; ++i) {
            ASSERT_EQ(before[4 * i + 3], sky.target[4 * i + 3]);
            if (sky.mask[i] == kHealKnown) {
                ASSERT_EQ(before[4 * i + 1], sky.target[4 * i + 1]);
            }
            worst = std::max(worst, std::abs(sky.target[4 * i + 1] - std::clamp(exact[i], 0.0, 65535.0)));
        }
        EXPECT_LE(worst / 257, 4) << "radius " << radius;
    }
}

TEST(HealSolver, MemoryFollowsTheUnknownPixels) {
    HealedSky sky(100);
    platform::ResetPeakPages();
    const size_t before = platform::PagesInUse();
    ASSERT_EQ(S_OK, sky.Heal());
    EXPECT_LE(platform::PeakPages() - before, 160 * std::ranges::count(sky.mask, kHealUnknown));
}

TEST(HealSolver, SameBytesInEveryWay) {
    testing::ExpectSameInEveryWay([] {
        HealedSky sky(20);
        EXPECT_EQ(S_OK, sky.Heal());
        return sky.target;
    });
}

// A patch of 3 x 3 pixels with four known neighbours, of which the left one may lie outside.
struct SmallPatch {
    uint16_t mask[9] = {0, 0, 0, 0, 1, 0, 0, 0, 0};
    int32_t divergence[36] = {};
    uint16_t target[36] = {};
    uint16_t prediction[36] = {};

    SmallPatch() {
        for (int i = 0; i < 36; ++i) target[i] = static_cast<uint16_t>(1000 * (i / 4 + 1) + i % 4);
        for (int c = 0; c < 4; ++c) divergence[16 + c] = 400 * c;
    }
    HRESULT Solve() {
        return CCSRMatrix().CovariantDerivativeSolver(mask, divergence, 4, 3, 3, 65535, target, prediction, 1,
                                                      false);
    }
};

TEST(HealSolver, OneUnknownPixelIsTheMeanOfItsNeighbours) {
    SmallPatch patch;
    ASSERT_EQ(S_OK, patch.Solve());
    EXPECT_EQ(5000, patch.target[16]);  // neighbours 2000, 4000, 6000 and 8000
    EXPECT_EQ(4901, patch.target[17]);  // 5001 less 400 / 4
    EXPECT_EQ(4802, patch.target[18]);
    EXPECT_EQ(5003, patch.target[19]);  // alpha stays

    SmallPatch atBorder;
    atBorder.mask[3] = kHealOutside;
    ASSERT_EQ(S_OK, atBorder.Solve());
    EXPECT_EQ(5333, atBorder.target[16]);
}

TEST(HealSolver, FirstPassWritesOnlyThePrediction) {
    SmallPatch patch;
    patch.mask[5] = kHealOutside;
    const SmallPatch before = patch;
    uint16_t prediction[7 * 7 * 4] = {};
    ASSERT_EQ(S_OK, CCSRMatrix().CovariantDerivativeSolver(patch.mask, patch.divergence, 4, 3, 3, 65535,
                                                           patch.target, prediction, 3, true));
    EXPECT_TRUE(std::ranges::equal(before.target, patch.target));
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 7; ++x) {
            // The pixel itself is (2000 + 4000 + 8000) / 3; so is the one outside, on its right. The two
            // below are 8000 and 9000.
            const double a = (x - 4) / 4.0, b = (y - 4) / 4.0;
            const double expected = x < 4 || y < 4 ? 0 : (1 - b) * 14000 / 3 + b * (8000 + 1000 * a);
            EXPECT_NEAR(expected, prediction[(7 * y + x) * 4], 0.51) << x << ' ' << y;
            EXPECT_EQ(0, prediction[(7 * y + x) * 4 + 3]);
        }
    }
}

TEST(HealSolver, GradientsStopAtPixelsOutside) {
    //                        outside: the middle of the right column
    const uint16_t mask[9] = {0, 0, 0, 0, 1, 2, 0, 0, 0};
    uint16_t source[36];
    for (int i = 0; i < 36; ++i) source[i] = static_cast<uint16_t>((i / 4) * (i / 4) * 10);
    int32_t x[36], y[36], divergence[36];
    ASSERT_EQ(S_OK, GetMaskedGradient(source, mask, 4, 3, 3, x, y));
    ASSERT_EQ(S_OK, GetMaskedDivergence(mask, x, y, 4, 3, 3, divergence));
    const int32_t expectedX[9] = {10, 30, 0, 70, 0, 0, 0, 0, 0};
    const int32_t expectedY[9] = {90, 150, 0, 270, 330, 0, 0, 0, 0};
    const int32_t expectedDivergence[9] = {0, 0, 0, 0, 0 - 70 + 330 - 150, 0, 0, -330, 0};
    for (int i = 0; i < 36; ++i) {
        const bool colour = i % 4 < 3;
        EXPECT_EQ(colour ? expectedX[i / 4] : 0, x[i]) << i;
        EXPECT_EQ(colour ? expectedY[i / 4] : 0, y[i]) << i;
        EXPECT_EQ(colour ? expectedDivergence[i / 4] : 0, divergence[i]) << i;
    }
}

TEST(HealSolver, NothingToSolveAndMissingPointers) {
    SmallPatch patch;
    patch.mask[4] = kHealKnown;
    const SmallPatch before = patch;
    EXPECT_EQ(S_OK, patch.Solve());
    EXPECT_TRUE(std::ranges::equal(before.target, patch.target));

    int32_t gradient[36];
    EXPECT_EQ(E_POINTER, GetMaskedGradient(patch.target, nullptr, 4, 3, 3, gradient, gradient));
    EXPECT_EQ(E_POINTER, GetMaskedDivergence(patch.mask, gradient, gradient, 4, 3, 3, nullptr));
    EXPECT_EQ(E_POINTER, CCSRMatrix().CovariantDerivativeSolver(patch.mask, nullptr, 4, 3, 3, 65535,
                                                                patch.target, patch.prediction, 1, false));
}

TEST(HealSolver, SystemsWithoutASolutionFail) {
    // A closed chain of pixels without any known neighbour, whose right-hand sides do not add up to 0.
    for (const int32_t n : {2, 3, 50, 1000}) {
        std::vector<int32_t> columns, rows{0};
        std::vector<float> values;
        for (int32_t i = 0; i < n; ++i) {
            for (const int32_t j : {i - 1, i, i + 1}) {
                if (j < 0 || j >= n) continue;
                columns.push_back(j);
                values.push_back(i != j ? 1.0f : i == 0 || i == n - 1 ? -1.0f : -2.0f);
            }
            rows.push_back(static_cast<int32_t>(columns.size()));
        }
        std::vector<double> side(n), solution(n, 0.5);
        side[0] = 0.1;
        side[n / 2] = 0.3;
        EXPECT_EQ(E_FAIL, CCSRMatrix().ConjGradSolver(columns.data(), rows.data(), values.data(), side.data(),
                                                      n, solution.data(), true))
            << n;
    }
}

TEST(HealSolver, ExhaustedMemoryWritesNothing) {
    const testing::SwitchesRestored restored;
    testing::UseWorkers(1);
    HRESULT hr = E_OUTOFMEMORY;
    int allocations = 0;
    for (; FAILED(hr) && allocations < 100; ++allocations) {
        SmallPatch patch;
        const SmallPatch before = patch;
        platform::FailPagesAfter(allocations);
        hr = patch.Solve();
        EXPECT_TRUE(hr == S_OK || hr == E_OUTOFMEMORY);
        EXPECT_EQ(FAILED(hr), std::ranges::equal(before.target, patch.target));
    }
    platform::FailPagesAfter(-1);
    EXPECT_GT(allocations, 5);
    EXPECT_EQ(S_OK, hr);
}

}  // namespace
}  // namespace pixora
