/*
 * Checks how spot settings are read, merged and scaled, and how a spot is cloned. The clone runs
 * as a task on a single buffer that is read and written at once. What it should give comes from
 * CloneNaively, which reads the untouched samples and writes to a copy, so a task that read its
 * own fresh output would differ.
 */
#include "retouch/spot.h"

#include <cmath>
#include <random>

#include "tasks/setting_testing.h"
#include "tasks/task_testing.h"

namespace pixora {
namespace {

TEST(Spot, Setting) {
    // Eight parameters of four bytes each make 32.
    ExpectSettingWorks<CSpotRemoveSetting>({.nRead = 32});
    ExpectSettingWorks<CSpotGenerateSetting>(
        {.nRead = 0, .nCompared = 32}, [](TrTaskInfo& info) { FillRecord(info, &TrTaskInfo::spotSetting); });
}

TEST(Spot, NewSpotsFollowEarlierOnes) {
    TrTaskInfo info;
    info.spotSetting.nRadius = 1;
    const auto spots = MakeSetting<CSpotGenerateSetting>(info);
    info.spotSetting.nRadius = 2;
    const auto more = MakeSetting<CSpotGenerateSetting>(info);

    EXPECT_EQ(spots->MergeFrom(more.get()), S_OK);
    ASSERT_EQ(spots->vecSpotSetting.size(), 2u);
    EXPECT_EQ(spots->vecSpotSetting[0].nRadius, 1);
    EXPECT_EQ(spots->vecSpotSetting[1].nRadius, 2);
    EXPECT_FALSE(spots->IsEqual(more.get()));
    // A single spot is another kind of setting than a list of spots, so the merge refuses it.
    EXPECT_EQ(spots->MergeFrom(&more->vecSpotSetting[0]), E_INVALIDARG);
}

// The formula of the blend, pixel by pixel.
void CloneNaively(const CSpotRemoveSetting& spot, Plane<const uint16_t> in, Plane<uint16_t> out) {
    // Full opacity reaches to the core, then falls in a straight line to zero at the outer radius.
    // Radius 5 with feather 3 gives outer 8 and core 4, so a distance of 6 gets (8 - 6) / (8 - 4),
    // half the opacity. A radius of 1 keeps a core of 1.
    const int32_t outer = spot.nRadius + spot.nFeather, core = spot.nRadius - (spot.nRadius > 1);
    for (int32_t y = 0; y < in.height; ++y) {
        for (int32_t x = 0; x < in.width; ++x) {
            const int32_t dx = x - spot.nDstX, dy = y - spot.nDstY, u = spot.nSrcX + dx, v = spot.nSrcY + dy;
            const double d = std::sqrt(dx * dx + dy * dy), opacity = spot.nOpacity / 100.0;
            if (d >= outer || !Contains(in.Rect(), {u, v, u + 1, v + 1})) continue;
            // A source pixel with four zero samples counts as empty and leaves the destination
            // alone, unless the destination's own alpha is zero.
            if (in.At(x, y)[3] && std::count(in.At(u, v), in.At(u + 1, v), 0) == 4) continue;
            const double a = d < core ? opacity : (outer - d) * opacity / (outer - core);
            for (int32_t c = 0; c < 3; ++c)
                out.At(x, y)[c] = static_cast<uint16_t>(in.At(x, y)[c] * (1 - a) + 0.5 + in.At(u, v)[c] * a);
        }
    }
}

// Sources overlap their destinations here, and both reach over the edges.
TEST(Spot, TheTaskClonesInTheBufferThatItIsGiven) {
    std::minstd_rand random(1);
    const auto below = [&](int32_t end) { return static_cast<int32_t>(random() % end); };
    testing::TaskRig rig(SpotTasks());
    for (int32_t i = 0; i < 200; ++i) {
        std::vector<uint16_t> samples(92 * 17);
        std::ranges::generate(samples, std::ref(random));
        // A row has 92 samples but its 21 pixels fill only 84. The other 8 are compared too, so a
        // write past the end of a row shows.
        const PixelBuffer buffer{samples.data(), 21, 17, 92, 16, 65535, 4, {}, ROMMRGB_SPACE};
        // Every second round has zero alpha everywhere, which switches off the exception for empty
        // sources.
        for (size_t alpha = 3; i % 2 && alpha < samples.size(); alpha += 4) samples[alpha] = 0;
        // One all-zero pixel in the middle gives the other rounds an empty source to meet.
        std::fill_n(buffer.At(10, 8), 4, 0);
        // The source's x runs from -1 to 21 and the destination's y from -1 to 17, so centres may
        // lie one pixel outside. Style 0 clones, and the feather is at least 1.
        const auto task =
            testing::TaskWith<CSpotRemoveSetting>(TASK_SPOT_REMOVE, 3, below(23) - 1, below(17), below(21),
                                                  below(19) - 1, below(9), 0, below(101), 1 + below(5));
        std::vector<uint16_t> expected = samples;
        CloneNaively(static_cast<CSpotRemoveSetting&>(*task), buffer.View(),
                     {expected.data(), 21, 17, 92, 4});
        ASSERT_EQ(S_OK, rig.Run(*task, buffer));
        ASSERT_EQ(expected, samples) << i;
    }
    const auto empty = testing::TaskWith<CSpotRemoveSetting>(TASK_SPOT_REMOVE, 3, 1, 1, 2, 2, 0, 0, 100, 0);
    EXPECT_TRUE(rig.Processor(*empty).IsNoEffect(*empty));
}

TEST(Spot, IsFoundOnAPreview) {
    CSpotGenerateSetting spots;
    CSpotRemoveSetting& spot = spots.vecSpotSetting.emplace_back();
    std::tie(spot.nSrcX, spot.nSrcY, spot.nDstX, spot.nDstY, spot.nRadius, spot.nOpacity, spot.nFeather) =
        std::tuple(100, 200, 300, 402, 1, 90, 8);
    // Places and feather are divided by 4 and rounded, so 402 becomes 101. The radius would shrink
    // to a quarter of a pixel but stays 1, and the opacity is no length and stays 90.
    const CSpotRemoveSetting moved = Scaled(spots, 4).vecSpotSetting[0];
    EXPECT_EQ(std::tuple(25, 50, 75, 101, 1, 90, 2),
              std::tuple(moved.nSrcX, moved.nSrcY, moved.nDstX, moved.nDstY, moved.nRadius, moved.nOpacity,
                         moved.nFeather));
}

}  // namespace
}  // namespace pixora
