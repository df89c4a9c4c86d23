/*
 * Tests the drawing of selections and the store that keeps them. The first three tests call
 * SelectionGetMask with runs in picture pixels. The last two send records to a CSelectionData and
 * look at the stored runs and the revision. Most of them use Square, by default the pixels 100 to
 * 199 both ways, on a picture of 400 by 300.
 */
#include "masks/selection_mask.h"

#include <climits>

#include "masks/makers_testing.h"
#include "runtime/memory_testing.h"
#include "selection/host_mask.h"

namespace pixora {
namespace {

using namespace testing;

std::vector<MaskRun> Square(int16_t first = 100, int16_t side = 100) {
    std::vector<MaskRun> runs;
    for (int16_t y = first; y < first + side; ++y) runs.push_back({first, y, side});
    return runs;
}

HRESULT Draw(const SelectionLineInfo& line, const MVRECT& rect, const TestMask& mask,
             const MVRECT& picture = kMaskPicture) {
    MaskPlane plane;
    EXPECT_EQ(S_OK, GetPlane(mask.View(), plane));
    return SelectionGetMask(line, picture, picture.Width(), rect, plane);
}

TestMask Drawn(const SelectionLineInfo& line, const MVRECT& rect = kMaskPicture) {
    // Filled with 77 beforehand, so a sample that the drawing leaves out shows up in the
    // comparison.
    TestMask mask(rect.Width(), rect.Height(), 255, 77);
    EXPECT_EQ(S_OK, Draw(line, rect, mask));
    return mask;
}

void Send(CSelectionData& data, const std::vector<MaskRun>& runs, float fScale = 1, int32_t nExpand = 0) {
    // The record only points to this entry and to the runs, so both have to live until Add
    // returns.
    const SelectionMaskInfo entry{.nMaskID = 7,
                                  .nRunCount = static_cast<int32_t>(runs.size()),
                                  .nExpand = nExpand,
                                  .pRuns = runs.data()};
    BaseMaskInfo record(MASK_TYPE_SELECTION);
    record.pMaskEntries = &entry;
    record.nMaskEntryCount = 1;
    EXPECT_EQ(S_OK, data.Add(record, {fScale, 800, 600}));
}

TEST(SelectionMask, GrowsAndFeathers) {
    // The feather lies on both sides of the edge at 100: it starts at 85 and is full from 105.
    ExpectSamples(Drawn({Square(), 100}),
                  {{84, 150, 0}, {85, 150, 12}, {95, 150, 133}, {104, 150, 242}, {105, 150, 255}});
    // Growing by 100 adds 5 pixels on each side here, so 100 to 199 becomes 95 to 204.
    ExpectSamples(Drawn({Square(), 0, 100}), {{94, 150, 0}, {95, 150, 255}, {204, 150, 255}, {205, 150, 0}});
    ExpectSamples(Drawn({Square(), 0, -100}),
                  {{103, 150, 0}, {104, 150, 255}, {195, 150, 255}, {196, 150, 0}});
    // Inversion comes before growing: the outside grows 5 pixels into the square, so 104 is
    // covered and 105 is not.
    ExpectSamples(Drawn({Square(), 0, 100, true}), {{104, 150, 255}, {105, 150, 0}, {0, 0, 255}});
    EXPECT_TRUE(TestMask(400, 300, 255, 0) == Drawn({{}, 100}));
    EXPECT_TRUE(TestMask(400, 300, 255, 255) == Drawn({{}, 100, 0, true}));
    // The extremes must not overflow: the greatest growth fills the picture and the strongest
    // shrinking leaves nothing.
    EXPECT_TRUE(TestMask(400, 300, 255, 255) == Drawn({Square(), 0, INT_MAX}));
    EXPECT_TRUE(TestMask(400, 300, 255, 0) == Drawn({Square(), 100, INT_MIN}));
}

TEST(SelectionMask, APartEqualsThatOfTheWhole) {
    for (const int32_t nExpand : {100, 0, -300}) {
        for (const bool bInvert : {false, true}) {
            const SelectionLineInfo line{Square(), 100, nExpand, bInvert};
            const TestMask whole = Drawn(line);
            // From 70 to 129 the parts cross the edge at 100 with its whole feather, as single
            // pixels and as strips two rows high.
            for (int32_t x = 70; x < 130; ++x) {
                for (const MVRECT& rect : {MVRECT{x, 150, x + 1, 151}, {0, x, 400, x + 2}})
                    ASSERT_TRUE(IsPartOf(Drawn(line, rect), rect, whole)) << nExpand << " at " << x;
            }
        }
    }
}

TEST(SelectionMask, RefusesWhatItCannotDraw) {
    const TestMask mask(1, 1, 255, 77);
    const MVRECT pixel{0, 0, 1, 1};
    EXPECT_EQ(E_INVALIDARG, Draw({Square(), 101}, pixel, mask));
    EXPECT_EQ(E_INVALIDARG, Draw({Square(), -1}, pixel, mask));
    // A run that starts left of the picture fails while drawing, other than a feather outside 0 to
    // 100, which is an invalid argument. None of them may write to the mask.
    EXPECT_EQ(E_FAIL, Draw({{{-4, 0, 9}}, 50}, pixel, mask));
    EXPECT_EQ(77, mask.At(0, 0));
    // A picture of a single pixel is the least that growing and feathering have to cope with.
    EXPECT_EQ(S_OK, Draw({Square(0, 1), 100, INT_MAX}, pixel, mask, pixel));
    EXPECT_EQ(255, mask.At(0, 0));
    RefuseEachAllocation([&](Refusal& refusal) {
        const SelectionLineInfo line{Square(), 100};
        refusal.During([&] { return Draw(line, {99, 99, 100, 100}, mask); });
    });
}

TEST(SelectionMask, IsScaledWithoutStripesOrWrapping) {
    CSelectionData data;
    std::vector<MaskRun> runs = Square();
    // Doubled, 30000 becomes 60000, which 16 bits cannot hold, so the first two runs are dropped.
    // The run of -1 ends the list, and the one after it must not appear.
    runs.insert(runs.end(), {{30000, 5, 5}, {5, 30000, 5}, {-1, -1, -1}, {0, 0, 9}});
    Send(data, runs, 0.5f);
    EXPECT_TRUE(Square(200, 200) == data.FindSent(7)->line.runs);
    Send(data, {{1, 299, 30000}}, 0.5f);
    // The length of 60000 is cut to 32767, and row 299 becomes the rows 598 and 599.
    EXPECT_TRUE((std::vector<MaskRun>{{2, 598, 32767}, {2, 599, 32767}}) == data.FindSent(7)->line.runs);
}

TEST(SelectionMask, KeepsItsRevisionUntilItChanges) {
    CSelectionData data;
    const MaskName name{MASK_TYPE_SELECTION, 7};
    const std::vector<MaskRun> runs = Square();
    Send(data, runs, 1, 30);
    const Revision first = data.GetRevision(name);
    Send(data, runs, 1, 30);
    // With no feather and the same runs, this record says nothing new, and the growth of 30 stays
    // from before.
    EffectInfo older{.effectID = TASK_SELECTION, .nSelectionID = 7, .nRunCount = 100, .pRuns = runs.data()};
    EXPECT_EQ(S_OK, data.AddEffectInfo(older, {1, 400, 300}));
    // Forgetting leaves selections alone; only ClearAll removes them.
    data.Forget(7);
    EXPECT_EQ(first, data.GetRevision(name));

    older.nFeather = 20;
    EXPECT_EQ(S_OK, data.AddEffectInfo(older, {1, 400, 300}));
    EXPECT_GT(data.GetRevision(name), first);
    // The feather of 20 is the new one, while 30 is carried over from the first record.
    EXPECT_TRUE((SelectionLineInfo{runs, 20, 30}) == data.FindSent(7)->line);
    data.ClearAll();
    EXPECT_FALSE(data.Knows(name, {}));
}

}  // namespace
}  // namespace pixora
