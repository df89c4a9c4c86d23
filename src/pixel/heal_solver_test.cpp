/*
 * Holds the heal against the mathematics it stands for: a slow solution by relaxation, patches
 * small enough to work out by hand, and the equations themselves, put together again from the
 * result. Further tests bound the memory and refuse allocations. HealedSky supplies a round hole
 * in a larger patch, SmallPatch a single unknown pixel among nine.
 */
#include "pixel/heal_solver.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "pixel/heal_testing.h"
#include "platform/pages.h"
#include "runtime/kernel_testing.h"
#include "runtime/memory_testing.h"

namespace pixora {
namespace {

using testing::HealedSky;

// The exact solution of one colour, by relaxation from the healed patch.
std::vector<double> ExactSolution(const HealedSky& sky, int32_t channel) {
    const int32_t side = sky.side;
    std::vector<double> exact(sky.pixels);
    for (size_t i = 0; i < sky.pixels; ++i) exact[i] = sky.target[4 * i + channel];
    const auto texture = [&](size_t i) { return static_cast<double>(sky.source[4 * i + channel]); };
    // The well-known best factor for relaxation on a square of this side. A side of 25 gives 2 /
    // (1 + 0.125) = 1.78.
    const double overshoot = 2 / (1 + std::sin(std::numbers::pi / side));
    for (int32_t sweep = 0; sweep < 4 * side + 100; ++sweep) {
        for (int32_t y = 1; y < side - 1; ++y) {
            // Each sweep takes the pixels of one chessboard colour, whose four neighbours have the
            // other and so hold still. The border can be left out because the disc ends two pixels
            // inside the patch.
            for (int32_t x = 1 + (y + sweep) % 2; x < side - 1; x += 2) {
                const size_t i = static_cast<size_t>(side) * y + x;
                if (!sky.unknown[i]) continue;
                // The pixel is to differ from the mean of its neighbours by as much as the texture
                // does there.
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
            if (!sky.unknown[i]) {
                ASSERT_EQ(before[4 * i + 1], sky.target[4 * i + 1]);
            }
            // Samples end at 0 and 65535 while the exact solution may pass them, so it is cut to
            // that range first.
            worst = std::max(worst, std::abs(sky.target[4 * i + 1] - std::clamp(exact[i], 0.0, 65535.0)));
        }
        EXPECT_LE(worst / 257, 4) << "radius " << radius;
    }
}

TEST(HealSolver, MemoryFollowsThePatch) {
    HealedSky sky(100);
    platform::ResetPeakPages();
    const size_t before = platform::PagesInUse();
    ASSERT_EQ(S_OK, sky.Heal());
    // Three planes of 16 bytes a pixel make 48, and the first pass on a sixteenth of the pixels
    // adds about 3; the frames take a part of the rest.
    EXPECT_LE(platform::PeakPages() - before, 56 * sky.pixels);
}

TEST(HealSolver, SameBytesInEveryWay) {
    testing::ExpectSameInEveryWay([] {
        HealedSky sky(20);
        EXPECT_EQ(S_OK, sky.Heal());
        return sky.target;
    });
}

// 3 x 3 pixels, of which the middle one is unknown. Its source stands out by 100 in green and 200 in red.
struct SmallPatch {
    uint8_t unknown[9] = {0, 0, 0, 0, 1, 0, 0, 0, 0};
    uint16_t source[36] = {};
    uint16_t target[36] = {};

    SmallPatch() {
        // Pixel 4, the middle one, holds 5000, 5001, 5002 and 5003.
        for (int i = 0; i < 36; ++i) target[i] = static_cast<uint16_t>(1000 * (i / 4 + 1) + i % 4);
        for (int c = 0; c < 4; ++c) source[16 + c] = static_cast<uint16_t>(100 * c);
    }
    // Cuts columns off at the left but keeps the stride, so with left = 1 the unknown pixel lies
    // on the edge.
    HealPatch From(int32_t left) {
        return {{source + 4 * left, 3 - left, 3, 12, 4},
                {unknown + left, 3 - left, 3, 3},
                {target + 4 * left, 3 - left, 3, 12, 4}};
    }
};

TEST(HealSolver, OneUnknownPixelIsTheMeanOfItsNeighbours) {
    SmallPatch patch;
    ASSERT_EQ(S_OK, SolveHeal(patch.From(0)));
    EXPECT_EQ(5000, patch.target[16]);  // neighbours 2000, 4000, 6000 and 8000
    // The neighbours' mean of 5001 plus the 100 by which the source stands out.
    EXPECT_EQ(5101, patch.target[17]);
    EXPECT_EQ(5202, patch.target[18]);
    EXPECT_EQ(5003, patch.target[19]);  // alpha stays

    SmallPatch atEdge;
    ASSERT_EQ(S_OK, SolveHeal(atEdge.From(1)));
    // The neighbour 4000 is cut off, which leaves 16000 / 3 = 5333.3.
    EXPECT_EQ(5333, atEdge.target[16]);
}

// One column is known. The equations hold within the tolerance, however the patch was cut.
TEST(HealSolver, NothingFlowsAcrossTheEdges) {
    constexpr int32_t kWidth = 23, kHeight = 10, kPixels = kWidth * kHeight;
    for (int32_t cut = 0; cut < 6; ++cut) {
        std::minstd_rand random(cut + 1);
        std::vector<uint16_t> source(4 * kPixels), target(source.size());
        std::vector<uint8_t> unknown(kPixels);
        for (size_t i = 0; i < source.size(); ++i) {
            source[i] = static_cast<uint16_t>(20000 + random() % 5000);
            target[i] = static_cast<uint16_t>(32000 + random() % 5000);
            // The known column 9 lies on the grid of the first pass just when cut is 3, as 3 * 4 -
            // 3 = 9. With the other cuts that pass has no known pixel.
            unknown[i / 4] = i / 4 % kWidth != 9;
        }
        const HealPatch patch{{source.data(), kWidth, kHeight, 4 * kWidth, 4},
                              {unknown.data(), kWidth, kHeight, kWidth},
                              {target.data(), kWidth, kHeight, 4 * kWidth, 4},
                              65535,
                              cut,
                              5 - cut};
        ASSERT_EQ(S_OK, SolveHeal(patch));
        const auto added = [&](int32_t x, int32_t y) {
            // An edge pixel stands in for its own missing neighbour, so their difference adds 0 to
            // the sum.
            x = std::clamp(x, 0, kWidth - 1);
            y = std::clamp(y, 0, kHeight - 1);
            return (patch.target.At(x, y)[2] - patch.source.At(x, y)[2]) / 65535.0;
        };
        double length = 0;
        for (int32_t i = 0; i < kPixels; ++i) {
            const int32_t x = i % kWidth, y = i / kWidth;
            const double around = added(x - 1, y) + added(x + 1, y) + added(x, y - 1) + added(x, y + 1);
            if (unknown[i]) length += std::pow(around - 4 * added(x, y), 2);
        }
        EXPECT_LE(length, 1e-05 + kPixels * 0.00999 / 196344) << "cut " << cut;
    }
}

TEST(HealSolver, NothingKnownNothingUnknownAndMissingPointers) {
    SmallPatch patch;
    const SmallPatch before = patch;
    std::ranges::fill(patch.unknown, 0);
    EXPECT_EQ(S_OK, SolveHeal(patch.From(0)));
    EXPECT_TRUE(std::ranges::equal(before.target, patch.target));

    std::ranges::fill(patch.unknown, 1);
    EXPECT_EQ(S_OK, SolveHeal(patch.From(0)));
    for (int i = 0; i < 36; ++i) EXPECT_EQ(i % 4 < 3 ? before.source[i] : before.target[i], patch.target[i]);

    EXPECT_EQ(E_POINTER, SolveHeal({}));
}

TEST(HealSolver, ExhaustedMemoryWritesNothing) {
    testing::RefuseEachAllocation([](testing::Refusal& refusal) {
        SmallPatch patch;
        const HRESULT hr = refusal.During([&] { return SolveHeal(patch.From(0)); });
        // This holds both ways: a failure must leave the target alone, and a success must change
        // it, green from 5001 to 5101.
        EXPECT_EQ(FAILED(hr), std::ranges::equal(SmallPatch().target, patch.target));
    });
}

}  // namespace
}  // namespace pixora
