/*
 * Checks that a render after new dabs works only on the box around them and still gives the same
 * bytes as a full render. The small cases look at the box itself, the memory of the kept picture,
 * the masks, the snapshot, and what a cancelled or failed render leaves behind. Each needs a full
 * render first, since a box can only be added to a picture that is there. A random walk then
 * paints, edits and interrupts one engine and compares it, step by step, with a fresh one that is
 * given the same state in one go.
 */
#include <gmock/gmock.h>

#include "pipeline/masks_testing.h"
#include "runtime/memory_testing.h"
#include "tasks/no_setting_task.h"

namespace pixora::testing {
namespace {

using ::testing::ElementsAre;

// 10800 pixels. A limit of a third of them, 3600 per block, is worth 30 full rows, so the tests
// that set it get several blocks.
constexpr int32_t kWidth = 120, kHeight = 90;

const HostPicture& Photo() {
    static const HostPicture photo = WorkingPhoto(kWidth, kHeight, 9000, 1);
    return photo;
}

TEST(FastMask, NewDabsRenderOnlyTheirBox) {
    std::vector<MVRECT> blocks;
    const auto counting = MakeMean(kBeforeExposure, 1);
    // Notes the rectangle of each run, so an empty list means that no block was rendered.
    counting->atStart = [&](const SourceInfo& source) { blocks.push_back(source.rectBlock); };
    TaskList tasks{counting, Exposing({kBrush}, 1), MakeMean(kOwnOutput4, 2), MakeMean(kInPlace2, 1)};
    Easel easel(Photo(), {RUN_FAST_MASK});
    const auto rendered = [&](int32_t x) {
        easel.Paint({{1, x, 40, 4, 6, 50, 0, 0, 1}});  // reaches 7 pixels
        blocks.clear();
        easel.Render(tasks);
        return blocks;
    };
    const MVRECT whole = Photo().Rows().Rect();
    const size_t nBefore = platform::PagesInUse();
    EXPECT_THAT(rendered(30), ElementsAre(whole));
    // The box reaches 10 pixels from the centre: 7 of the dab and 2 + 1 of the two means behind
    // the exposure. So it starts at 60 - 10 = 50 and ends before 60 + 10 + 1 = 71. The mean in
    // front of the exposure adds nothing.
    EXPECT_THAT(rendered(60), ElementsAre(MVRECT{50, 30, 71, 51}));
    EXPECT_THAT(rendered(500), ElementsAre());
    tasks.push_back(std::make_shared<CNoSettingTask>(TASK_DROPPER_TEMPERATURE));
    EXPECT_THAT(rendered(60), ElementsAre(whole));
    // The dropper made the render a whole one; with this task in its place the next dab gets its
    // box again, cut at the left edge: 2 - 10 becomes 0.
    tasks.back() = std::make_shared<CNoSettingTask>(TASK_HSL_TAT_MAP);
    EXPECT_THAT(rendered(2), ElementsAre(MVRECT{0, 30, 13, 51}));

    const size_t nKept = platform::PagesInUse() - nBefore;
    easel.Master().ApplyProperty(kInitialProperties);
    // The kept picture takes 8 bytes per pixel, 86400 here, and exactly that has to be given back
    // when the initial properties replace RUN_FAST_MASK.
    EXPECT_EQ(nKept - size_t{8} * kWidth * kHeight, platform::PagesInUse() - nBefore);
}

// Otherwise painting gets slower with each dab.
TEST(FastMask, NewDabsJoinTheEarlierOnes) {
    Easel easel(Photo(), {RUN_FAST_MASK});
    for (const bool bFirst : {true, false}) {  // and heeds colours
        easel.Paint({{1, 30, 40, 4, 6, 50, bFirst, 0, 1}});
        easel.Render({Exposing({kBrush}, 1)});
    }
    easel.Image().WithRenderer([](Renderer& renderer, const RenderRequest&) {
        const auto& slots = renderer.Services().buffer.Get<MaskData>().m_mapMasks[0];
        // One slot has to count both dabs, although the first heeds colours and the second does
        // not.
        EXPECT_EQ(2, slots.begin()->second.nDabs);
        return S_OK;
    });
}

TEST(FastMask, LeavesTheSnapshotAsItIs) {
    int32_t nRuns = 0;
    const auto counting = MakeMean(kBeforeExposure, 1);
    counting->atStart = [&](const SourceInfo&) { ++nRuns; };
    Easel easel(Photo(), {RUN_FAST_MASK, RUN_CACHE_IMAGE});
    easel.Paint({});
    // The mean stays and the exposure changes, so the second of these renders takes the snapshot
    // behind the mean.
    for (const double dEV : {1, 2}) easel.Render({counting, Exposing({kBrush}, dEV)});
    easel.Paint({{1, 50, 40, 4, 6, 50}});
    easel.Render({counting, Exposing({kBrush}, 2)});
    nRuns = 0;
    // Only the exposure differs from what the snapshot holds. Had the render of the dab's box
    // replaced it, the mean would run again here.
    easel.Render({counting, Exposing({kBrush}, 1)});
    EXPECT_EQ(0, nRuns);
}

// A render from the snapshot lacks the picture that they have looked at.
TEST(FastMask, LeavesColourAwareDabsOfOtherBlocks) {
    Easel easel(Photo(), {RUN_FAST_MASK, RUN_CACHE_IMAGE}), fresh(Photo());
    easel.Image().SetPixelsPerBlock(kWidth * kHeight / 3);
    // Rows 12 and 75 are too far apart for one block of 30 rows, and only the first dab heeds
    // colours.
    const Points first{{1, 50, 12, 8, 12, 90, 1, 0, 1}}, last{{1, 50, 75, 4, 6, 50, 0, 0, 1}};
    const auto tasks = [](double dEV) {
        return TaskList{MakeMean(kBeforeExposure, 2), Exposing({kBrush}, dEV)};
    };
    easel.Paint(first);
    for (const double dEV : {1, 2}) easel.Render(tasks(dEV));
    easel.Paint(last);
    // Brings in the last dab alone. The mask of the first has to outlast this, because the render
    // below starts from the snapshot and could not make it again.
    easel.Render(tasks(2));
    for (const Points& points : {first, last}) fresh.Paint(points);
    EXPECT_TRUE(easel.Render(tasks(1)) == fresh.Render(tasks(1)));
}

TEST(FastMask, AnEditThatWasStoppedAndTakenBackLeavesNoTrace) {
    Easel easel(Photo(), {RUN_FAST_MASK});
    easel.Image().SetPixelsPerBlock(kWidth * kHeight / 3);
    const auto mean = MakeMean(kOwnOutput4, 1);
    easel.Paint({{1, 60, 45, 200, 200, 50}});
    const HostPicture before = easel.Render({Exposing({kBrush}, 1), mean});

    mean->atStart = [&](const SourceInfo& source) {
        // Lets the top block through, so parts of the picture may already show the exposure of 3
        // when the render stops.
        if (source.rectBlock.top > 0) easel.Image().CancelRunAllTask();
    };
    EXPECT_EQ(E_FAIL, easel.Render({Exposing({kBrush}, 3), mean}, easel.Blank()));
    mean->atStart = {};
    // A cancel holds for all later renders until it is taken back.
    easel.Image().StartRunAllTask();
    // This dab gives nothing to render. If the stopped picture still counted, its parts with the
    // exposure of 3 would come out below.
    easel.Paint({{1, 500, 40, 4, 6, 50, 0, 0, 1}});  // beside the picture
    EXPECT_TRUE(easel.Render({Exposing({kBrush}, 1), mean}) == before);
}

// Far enough from the first that the mask needs more room.
TEST(FastMask, TheNextDabFindsTheOneWhoseRenderFoundNoMemory) {
    const HostPicture photo = WorkingPhoto(700, 20, 9000);
    const TaskList tasks{Exposing({kBrush}, 1)};
    const Points first{{1, 50, 10, 4, 6, 50, 0, 0, 1}}, second{{1, 600, 10, 4, 6, 50, 0, 0, 1}};
    Easel fresh(photo);
    for (const Points& points : {first, second}) fresh.Paint(points);
    const HostPicture expected = fresh.Render(tasks);
    RefuseEachAllocation([&](Refusal& refusal) {
        Easel easel(photo, {RUN_FAST_MASK});
        // Leaves a whole picture, so that the render which is refused memory can be one of a box.
        easel.Paint({});
        HostPicture output = easel.Render(tasks);
        easel.Paint(first);
        refusal.During([&] { return easel.Render(tasks, output); });
        easel.Paint(second);
        // The dabs are 550 pixels apart, so a box around the second alone would miss the first if
        // its render had failed.
        EXPECT_TRUE(easel.Render(tasks) == expected);
    });
}

// A photographer at work, and all that a fresh engine needs to do the same.
class Painting {
public:
    Painting(std::initializer_list<RunProperty> on, bool bColours, uint32_t seed)
        : m_easel(Photo(), on), m_bColours(bColours), m_random(seed) {
        // Reads members that are declared after the easel, so it has to wait for the body, where
        // all are initialised.
        SendAll(m_easel);
    }

    void Step() {
        // 0 to 6 and 9 change the state, 7 and 8 interrupt a render, 10 to 23 only paint. Those
        // last are 14 of 24, about 117 of 200 steps, which leaves room for the number of fast
        // renders that the test demands.
        const int32_t nKind = Below(24);
        if (nKind == 0) m_dEV = 0.5 * (1 + Below(3));
        if (nKind == 1) m_nEarlyRadius = Below(3);
        if (nKind == 2) m_gradient.nCenterX = Below(kWidth);
        // The region fits at its largest offset too: 39 + 80 = 119 of 120 columns, 29 + 60 = 89 of
        // 90 rows.
        if (nKind == 3) m_region = Below(2) ? ROI{} : ROI{Below(40), Below(30), 80, 60};
        if (nKind == 4) m_bCrop = Below(2);
        if (nKind == 5) m_nOutput = Below(4);
        if (nKind == 6) {
            const int32_t i = Below(2);
            m_easel.ClearStrokes(i ? kOtherBrush : kBrush);
            // Without this the fresh engine would be given dabs that the painted one no longer
            // has.
            m_points[i].clear();
        }
        // The fresh engine is not told, so the cut into blocks must not show in the bytes either.
        if (nKind == 9) m_easel.Image().SetPixelsPerBlock(kWidth * kHeight / (Below(2) ? 1 : 3));
        // Goes out in each step, changed or not: a record that is merely repeated must not cost
        // the fast render.
        m_easel.Send(m_gradient);
        if (nKind > 6 || Below(2)) Paint();
        // Compares nothing; damage would show in the steps that follow.
        if (nKind == 7 || nKind == 8) return Interrupt(nKind == 7);

        Easel fresh(Photo());
        SendAll(fresh);
        const HostPicture expected = Output(), output = Output(Below(2));
        ASSERT_EQ(S_OK, fresh.Render(Tasks(), expected, Region()));
        // Has to stand between the two renders: the fresh engine's watcher belongs to this object
        // as well and sets the same flag.
        m_bSawAll = false;
        ASSERT_EQ(S_OK, m_easel.Render(Tasks(), output, Region()));
        ASSERT_TRUE(output == expected) << "kind " << nKind;
        // Also counts a render in which no block ran, as after a dab beside the picture.
        m_nFast += !m_bSawAll;
    }

    int32_t FastRenders() const { return m_nFast; }

private:
    int32_t Below(int32_t n) { return static_cast<int32_t>(m_random() % n); }

    void Paint() {
        const int32_t i = Below(2);
        // Centres run from -10 to 129 across columns 0 to 119, so some dabs lie partly or wholly
        // outside. Braces evaluate from left to right, so a seed repeats its dabs.
        const Points points{{1 + i, Below(kWidth + 20) - 10, Below(kHeight + 20) - 10, 3 + Below(4),
                             4 + Below(9), 20 + Below(81), m_bColours && Below(4) == 0, Below(4) == 0,
                             Below(3) != 0}};
        m_easel.Paint(points, i);
        m_points[i].push_back(points[0]);
    }

    void SendAll(Easel& easel) {
        for (const int32_t i : {0, 1}) {
            const BrushMaskInfo entry{1 + i, i};
            easel.Master().AddEffectInfo(0, RecordOf(MASK_TYPE_BRUSH, entry));
            // All dabs in one call, while the painted engine got them one at a time; the result
            // must not depend on that.
            if (!m_points[i].empty()) easel.Paint(m_points[i], i);
        }
        easel.Send(m_gradient);
    }

    // Whatever such a render answers, the next one has to be right.
    void Interrupt(bool bCancel) {
        m_bCancels = bCancel;
        if (!bCancel) platform::FailPagesAfter(Below(6));
        m_easel.Render(Tasks(), Output(), Region());
        // Ends the refusals, since the renders of later steps are required to succeed.
        platform::FailPagesAfter(-1);
        m_bCancels = false;
        m_easel.Image().StartRunAllTask();
    }

    TaskList Tasks() {
        const auto sharpness = std::make_shared<CSharpenSetting>();
        sharpness->nAmount = 60;
        sharpness->fRadius = 4;
        const auto statistics = sharpness->DeepCopy();
        // This is the ID of a front step, so the list also has a task that runs before the blocks.
        statistics->eTaskID = TASK_SHARPNESS_INFO;
        const auto watcher = MakeMean(kOwnOutput1, 1);
        watcher->atStart = [this](const SourceInfo& source) {
            // Set in whole renders and not in those of a box, so a single block is enough to tell
            // them apart.
            m_bSawAll |= source.render.bCaches;
            if (m_bCancels) m_easel.Image().CancelRunAllTask();
        };
        TaskList tasks{MakeMean(kBeforeBrush, m_nEarlyRadius),
                       Exposing({kBrush, kGradient}, m_dEV),
                       MakeMean(kInPlace2, 1),
                       watcher,
                       sharpness,
                       statistics,
                       Showing(kOtherBrush, {9000, 0, 0})};
        if (!m_bCrop) return tasks;
        const auto crop = std::make_shared<CCropRotateSetting>();
        // Assigns only the base part of the setting. Its 80 x 60 has to agree with the size that
        // Output gives.
        static_cast<CropRegion&>(*crop) = {-7.0f, 25, 8, 80, 60};
        tasks.push_back(crop);
        return tasks;
    }

    // A crop sets the region aside without forgetting it: m_region counts again once the crop is
    // off.
    ROI Region() const { return m_bCrop ? ROI{} : m_region; }
    HostPicture Output(bool bRowsApart = false) const {
        constexpr std::pair<PixelFormat, ColorSpace> kOutputs[] = {{PF_BGRA64, ROMMRGB_SPACE},
                                                                   {PF_BGRA64, SRGB64_SPACE},
                                                                   {PF_BGRA32, SRGB_SPACE},
                                                                   {PF_BGR24, SRGB_SPACE}};
        const bool bPart = m_bCrop || m_region.width;
        const auto [format, space] = kOutputs[m_nOutput];
        return {bPart ? 80 : kWidth, bPart ? 60 : kHeight, format, space, bRowsApart};
    }

    Easel m_easel;
    const bool m_bColours;  // some dabs heed them
    std::minstd_rand m_random;
    Points m_points[2];
    GradientInfo m_gradient{1, 60, 40, 30, 30};
    double m_dEV = 1;
    int32_t m_nEarlyRadius = 0, m_nOutput = 0, m_nFast = 0;
    ROI m_region;
    bool m_bCrop = false, m_bCancels = false, m_bSawAll = false;
};

TEST(FastMask, EveryPictureIsThatOfAFreshEngine) {
    for (const bool bColours : {false, true}) {
        Painting alone({RUN_FAST_MASK}, bColours, 1),
            withCaches({RUN_FAST_MASK, RUN_CACHE_IMAGE, RUN_CACHE_DATA}, bColours, 2);
        for (Painting* painting : {&alone, &withCaches}) {
            // An ASSERT inside Step leaves only Step, so the failure has to be passed on to end
            // the test.
            for (int step = 0; step < 200; ++step)
                ASSERT_NO_FATAL_FAILURE(painting->Step()) << "step " << step;
            // Otherwise the test would also pass if each render were a whole one.
            EXPECT_GT(painting->FastRenders(), 100);
        }
    }
}

}  // namespace
}  // namespace pixora::testing
