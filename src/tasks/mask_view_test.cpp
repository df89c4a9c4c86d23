/*
 * Checks what a MaskView reads and which boxes FindMaskBoxes makes of it. The tests set samples in
 * a TestMask and look at them through shifted views; the first two repeat their checks with and
 * without a MaskCover, which may save reads but must not change a result. A cover has to be
 * updated once the samples are set.
 */
#include "tasks/mask_view.h"

#include <gmock/gmock.h>

#include "tasks/mask_testing.h"

namespace pixora {
namespace {

using ::testing::ElementsAre;
using ::testing::UnorderedElementsAre;

std::vector<MVRECT> Boxes(std::vector<MaskView> masks, int32_t nGap) {
    std::vector<MVRECT> boxes;
    EXPECT_EQ(S_OK, FindMaskBoxes(masks, nGap, boxes));
    return boxes;
}

TEST(MaskView, StripsHaveTheSamplesUpToTheMaximum) {
    for (const int32_t nMaximum : {255, 4095}) {
        TestMask mask(101, 70, nMaximum);
        mask.Set(98, 69, 7);
        mask.Set(100, 69, nMaximum == 255 ? 255 : 5000);
        MaskCover cover;
        ASSERT_EQ(S_OK, cover.Update(mask.View(), {}));
        for (const MaskView& whole : {mask.View(), MaskView(mask.View(), &cover)}) {
            // The rectangles add up to the corner (94, 65), so (3, 4) is sample (97, 69).
            const MaskView part = whole.Sub({90, 60, 101, 70}).Sub({4, 5, 11, 10});
            int32_t strip[4];
            ASSERT_TRUE(part.ReadStrip(3, 4, 4, strip));
            EXPECT_THAT(strip, ElementsAre(0, 7, 0, nMaximum));
            // Samples 94 to 97 reach into the covered tile that starts at 96, so even with a cover
            // they are read, and their zeros give the answer.
            EXPECT_FALSE(part.ReadStrip(0, 4, 4, strip));
            EXPECT_FALSE(part.ReadStrip(3, 3, 4, strip));
        }
        EXPECT_FALSE(MaskView(mask.View(), &cover).MayCover(0, 69, 96));
        EXPECT_TRUE(MaskView(mask.View(), &cover).MayCover(0, 69, 97));
    }
    EXPECT_FALSE(MaskView().MayCover(0, 0, 1));
}

TEST(MaskView, BesideItsSamplesAMaskIsZero) {
    TestMask mask(50, 40);
    mask.Fill({0, 0, 50, 40}, 9);
    MaskCover cover;
    ASSERT_EQ(S_OK, cover.Update(mask.View(), {}));
    for (const MaskView& held : {mask.View(), MaskView(mask.View(), &cover)}) {
        const MaskView view = held.Sub({-30, -20, 120, 100});
        int32_t strip[4];
        for (const int32_t x : {26, 80}) EXPECT_FALSE(view.ReadStrip(x, 20, 4, strip)) << x;
        for (const int32_t y : {19, 60}) EXPECT_FALSE(view.ReadStrip(40, y, 4, strip)) << y;
        // The view starts at sample -30, so x 28 is sample -2: two zeros, then columns 0 and 1.
        ASSERT_TRUE(view.ReadStrip(28, 20, 4, strip));
        EXPECT_THAT(strip, ElementsAre(0, 0, 9, 9));
        ASSERT_TRUE(view.ReadStrip(79, 59, 4, strip));
        EXPECT_THAT(strip, ElementsAre(9, 0, 0, 0));
        EXPECT_THAT(Boxes({view, held.Sub({200, 0, 201, 1})}, 0), ElementsAre(MVRECT{30, 20, 80, 60}));
        EXPECT_THAT(Boxes({view.Sub({10, 30, 35, 50})}, 0), ElementsAre(MVRECT{20, 0, 25, 20}));
    }
}

TEST(MaskView, BoxesAreSplitAtWideGaps) {
    // The two on the left part only once the tall one beside them is cut off.
    TestMask small(300, 200), tall(300, 200, 255);
    // The tiles of these two leave rows 32 to 192 empty, a band of 160, which splits at a gap of
    // 159 but not at 160.
    small.Set(5, 5, 1);
    small.Set(40, 199, 1);
    tall.Fill({299, 0, 300, 200}, 1);
    EXPECT_THAT(
        Boxes({small.View(), {}, tall.View()}, 159),
        UnorderedElementsAre(MVRECT{0, 0, 32, 32}, MVRECT{32, 192, 64, 200}, MVRECT{288, 0, 300, 200}));
    EXPECT_THAT(Boxes({small.View(), tall.View()}, 160),
                UnorderedElementsAre(MVRECT{0, 0, 64, 200}, MVRECT{288, 0, 300, 200}));
    EXPECT_THAT(Boxes({small.View(), tall.View()}, 224), ElementsAre(MVRECT{0, 0, 300, 200}));
    EXPECT_THAT(Boxes({TestMask(50, 50).View()}, 0), ElementsAre());
}

TEST(MaskView, TheCoverFollowsAChangedRectangle) {
    TestMask mask(300, 200);
    mask.Set(5, 5, 1);
    mask.Set(100, 100, 1);
    MaskCover cover;
    ASSERT_EQ(S_OK, cover.Update(mask.View(), {}));
    mask.Set(100, 100, 0);
    mask.Set(130, 100, 1);
    ASSERT_EQ(S_OK, cover.Update(mask.View(), {100, 100, 131, 101}));
    // Sample (5, 5) is out of sight, but its tile reaches to 32 and so shows 22 columns. The tile
    // at 96 must be gone, as its only sample was cleared.
    EXPECT_THAT(Boxes({MaskView(mask.View(), &cover).Sub({10, 2, 150, 200})}, 0),
                UnorderedElementsAre(MVRECT{0, 0, 22, 30}, MVRECT{118, 94, 140, 126}));
}

}  // namespace
}  // namespace pixora
