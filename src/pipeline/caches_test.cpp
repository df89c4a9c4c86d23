/*
 * Renders a small picture again and again while settings change, and checks which tasks had to
 * start and whether the output equals that of a new studio with nothing kept. The settings of the
 * fixture write their task into a shared list when the first block reaches them; a render clears
 * that list, lets it fill and returns a copy. What a render can reuse depends on the renders
 * before it, so the steps inside a test cannot change places. One test drives the keyed data cache
 * directly, without any picture.
 */
#include <map>
#include <utility>

#include "pipeline/pipeline_testing.h"
#include "tasks/no_setting_task.h"

namespace pixora {
namespace {

using namespace testing;

constexpr int32_t kWidth = 40, kHeight = 60;

// Renders with tasks that report when they start.
class CachesTest : public ::testing::Test {
protected:
    // Properties add up, so a second call switches its cache on beside the first. Each call also
    // sets the block size back to 2400 / 3 + 1 = 801 pixels, so a test that wants another size has
    // to set it afterwards.
    void Use(RunProperty property) {
        m_properties[property] = 1;
        m_studio.Master().ApplyProperty(m_properties);
        m_studio.Image().SetPixelsPerBlock(kWidth * kHeight / 3 + 1);
    }

    std::shared_ptr<MeanSetting> Make(TaskID task, int32_t radius) {
        auto mean = MakeMean(task, radius);
        // One block reports for all of them, so a task enters the list once in a render, however
        // many blocks there are.
        mean->atStart = [this, task](const SourceInfo& sourceInfo) {
            if (sourceInfo.nBlockIndex == 0) m_started.push_back(task);
        };
        return mean;
    }

    // Pushes the task at another effect version, which may look different though the setting is equal.
    void Change(TaskID task) {
        const auto changed = Make(task, 1);
        // All tasks share this number. It climbs from 3 to 8 and starts over: the first call gives
        // 4, the fifth 8, the sixth 3. Two calls in a row therefore differ.
        changed->eEffectVersion = m_nVersion = m_nVersion == 8 ? 3 : m_nVersion + 1;
        m_studio.Push(changed);
    }

    // Which tasks the first block had to run.
    std::vector<TaskID> Render(const ROI& region = {}) {
        m_started.clear();
        // A side of zero reaches to the border of the picture. {0, 5, 40, 30} becomes rows 5 to 34
        // and an output of 40 by 30.
        const MVRECT rect{region.x, region.y, region.width ? region.x + region.width : kWidth,
                          region.height ? region.y + region.height : kHeight};
        HostPicture output(rect.Width(), rect.Height(), PF_BGRA32, SRGB_SPACE), expected = output;
        EXPECT_EQ(S_OK, m_studio.Render(output, region));
        Studio fresh(m_picture.Rows());
        // The new studio gets the same settings, which report into m_started too, so the copy has
        // to be taken before it renders.
        const std::vector<TaskID> started = m_started;
        testing::SetTasks(fresh.Image(), m_studio.Tasks());
        EXPECT_EQ(S_OK, fresh.Render(expected, region));
        EXPECT_TRUE(output == expected);
        return started;
    }

    // The studio is built from these rows, and members are made in the order of their declaration,
    // so the picture has to stand in front of it.
    HostPicture m_picture{kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1};
    PropertyBlock m_properties = kInitialProperties;
    Studio m_studio{m_picture.Rows()};
    std::vector<TaskID> m_started;
    int32_t m_nVersion = 3;
};

using Tasks = std::vector<TaskID>;

TEST_F(CachesTest, RendersStartBehindWhatStayedTheSame) {
    const Tasks all{kInPlace3, kInPlace5, kOwnOutput4, kOwnOutput1};
    for (const TaskID task : all) m_studio.Push(Make(task, 1));
    Use(RUN_CACHE_IMAGE);
    EXPECT_EQ(all, Render());

    // The first change tells where a snapshot pays, the next ones gain by it.
    Change(kOwnOutput1);
    // Nothing is kept directly in front of the changed task yet, so all four run.
    EXPECT_EQ(all, Render());
    Change(kOwnOutput1);
    EXPECT_EQ((Tasks{kOwnOutput1}), Render());
    Change(kOwnOutput1);
    EXPECT_EQ((Tasks{kOwnOutput1}), Render());
    // The list is the one just rendered, yet its last task runs again, because the snapshot in use
    // ends in front of that task.
    EXPECT_EQ((Tasks{kOwnOutput1}), Render());  // now there is one of the whole list
    EXPECT_EQ((Tasks{}), Render());

    // Further in front
    Change(kInPlace5);
    // The snapshots so far lie behind this task and contain its old result, so none of them helps.
    EXPECT_EQ(all, Render());
    Change(kInPlace5);
    EXPECT_EQ((Tasks{kInPlace5, kOwnOutput4, kOwnOutput1}), Render());
    m_studio.Push(Make(kInPlace5, 3));  // reads more around the blocks than the snapshot shows
    EXPECT_EQ(all, Render());

    // The list is unchanged, but it takes this second full run before a render can do without any
    // task.
    EXPECT_EQ(all, Render());
    EXPECT_EQ((Tasks{}), Render());
    // A snapshot of the whole picture does not serve a render of rows 5 to 34.
    EXPECT_EQ(all, Render({0, 5, kWidth, 30, 0}));
    m_studio.Master().ApplyProperty(kInitialProperties);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(all, Render({0, 5, kWidth, 30, 0}));
}

TEST_F(CachesTest, CancelledSnapshotIsNoSnapshot) {
    Use(RUN_CACHE_IMAGE);
    // Two pairs of means that read as much but make different pictures
    for (const auto& [first, second] : {std::pair{2, 0}, {1, 1}}) {
        m_studio.Push(Make(kInPlace3, first));
        m_studio.Push(Make(kInPlace5, second));
        Change(kOwnOutput1);
        Render();
        const auto last = Make(kOwnOutput1, 1);
        if (second) {
            // This replaces the reporting callback. The render is cancelled when the first block
            // arrives at the last task, so the tasks in front have already run for that block
            // while the render as a whole fails.
            last->atStart = [this](const SourceInfo& sourceInfo) {
                if (sourceInfo.nBlockIndex == 0) m_studio.Image().CancelRunAllTask();
            };
        }
        m_studio.Push(last);
        HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
        EXPECT_EQ(second ? E_FAIL : S_OK, m_studio.Render(output));
    }
    m_studio.Image().StartRunAllTask();
    // The comparison inside Render is the actual check: pixels left from the first pair of means
    // or from the cancelled run would differ from those of the new studio.
    Change(kOwnOutput1);
    Render();
}

TEST_F(CachesTest, ASnapshotWithoutMemoryIsNoSnapshot) {
    Use(RUN_CACHE_IMAGE);
    m_studio.Image().SetPixelsPerBlock(kWidth * kHeight);
    m_studio.Push(Make(kInPlace3, 1));
    const ROI part{0, 0, kWidth, 30};
    for (int granted = 0; granted < 4; ++granted) {
        // Three renders of the upper half and one of the whole picture, each with a changed last
        // task, so that the kept area has to change its size.
        for (const ROI& region : {part, part, part, ROI{}}) {
            Change(kOwnOutput1);
            Render(region);
        }
        Change(kOwnOutput1);
        platform::FailPagesAfter(granted);
        // The result is left unchecked, as the point is that the render after it comes out right
        // whether or not this one succeeded.
        m_studio.Render(HostPicture(kWidth, kHeight, PF_BGRA32, SRGB_SPACE));
        // This has to come before the next Render, which expects success from both studios.
        platform::FailPagesAfter(-1);
        Change(kOwnOutput1);
        Render(part);
    }
}

TEST_F(CachesTest, DataLastsUntilItsInputChanges) {
    constexpr TaskID kCached = kInPlace2;
    for (const TaskID task : {kInPlace3, kCached, kOwnOutput1}) m_studio.Push(Make(task, 1));
    // Every call is a render and may fill the cache itself, so the call after a false one can be
    // true with nothing changed in between.
    const auto isKept = [&](const ROI& region = {}) { return !std::ranges::count(Render(region), kCached); };
    EXPECT_FALSE(isKept());
    EXPECT_FALSE(isKept());
    Use(RUN_CACHE_DATA);
    EXPECT_FALSE(isKept());
    EXPECT_TRUE(isKept());

    m_studio.Push(Make(kInPlace3, 2));
    EXPECT_FALSE(isKept());
    m_studio.Push(Make(kCached, 2));
    EXPECT_FALSE(isKept());
    const auto newer = Make(kCached, 2);
    newer->eEffectVersion = EFFECT_VERSION_4;
    m_studio.Push(newer);
    EXPECT_FALSE(isKept());
    EXPECT_TRUE(isKept());
    // Data made for all 60 rows is not used for the upper 50; they get their own, which the next
    // render finds.
    EXPECT_FALSE(isKept({0, 0, kWidth, 50, 0}));
    EXPECT_TRUE(isKept({0, 0, kWidth, 50, 0}));

    // What comes later does not count, unless it needs another part of the picture.
    Change(kOwnOutput1);
    EXPECT_TRUE(isKept({0, 0, kWidth, 50, 0}));
    // For a part that ends at row 50, radius 1 behind the cached task needs its result up to row
    // 51, radius 4 up to row 54. The picture has 60 rows, so the border does not hide the
    // difference and the kept data falls short.
    m_studio.Push(Make(kOwnOutput1, 4));
    EXPECT_FALSE(isKept({0, 0, kWidth, 50, 0}));

    // A query for pixels between the tasks changes none.
    EXPECT_FALSE(isKept());
    m_studio.Push(std::make_shared<CNoSettingTask>(TASK_TONE_CURVE_TAT_MAP));
    EXPECT_TRUE(isKept());

    // A cancelled render leaves data that nobody may use.
    const auto cancelling = Make(kInPlace3, 3);
    cancelling->atStart = [this](const SourceInfo&) { m_studio.Image().CancelRunAllTask(); };
    m_studio.Push(cancelling);
    HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    EXPECT_EQ(E_FAIL, m_studio.Render(output));
    m_studio.Image().StartRunAllTask();
    // The radius is that of the cancelled run, so the settings alone would make its data look
    // usable.
    m_studio.Push(Make(kInPlace3, 3));
    EXPECT_FALSE(isKept());
}

// Stands for data that does not depend on the picture arriving at the task. It holds nothing of
// its own, since the test looks at bValid alone.
struct TextureCache : BaseTaskCache {
    static constexpr bool kFollowsInput = false;
    HRESULT CreateCache(int32_t, int32_t) { return S_OK; }
};

TEST(DataCache, WhatIgnoresTheInputOutlastsChangesInFrontOfItsTask) {
    CKeyedDataCache<TextureCache> cache;
    const auto isKept = [&](int32_t radiusInFront, Revision ofTask, const MVRECT& rect) {
        cache.BeginRun({{MakeMean(kInPlace3, radiusInFront)}}, {MakeMean(kInPlace5, 1), nullptr, ofTask});
        // Returns whether the data was valid and marks it valid in the same step, as a task would
        // after filling it. The next call then sees what BeginRun and the rectangle left of that
        // mark.
        return std::exchange(cache.GetCacheData(0, rect)->bValid, true);
    };
    const MVRECT rect{0, 0, kWidth, kHeight}, other{0, 1, kWidth, kHeight};
    EXPECT_FALSE(isKept(1, 1, rect));
    EXPECT_TRUE(isKept(2, 1, rect));
    EXPECT_FALSE(isKept(2, 1, other));
    EXPECT_FALSE(isKept(2, 2, other));
}

TEST_F(CachesTest, AKeptObjectSpoilsOnlyItsTaskAndWhatLiesBehind) {
    constexpr TaskID kCached = kInPlace2;
    for (const TaskID task : {kInPlace3, kCached, kOwnOutput1}) m_studio.Push(Make(task, 1));
    Use(RUN_CACHE_IMAGE);
    Use(RUN_CACHE_DATA);
    m_studio.Image().SetPixelsPerBlock(kWidth * kHeight);  // the margins do not know of the kept radius
    const auto widen = [](Studio& studio, int32_t nMore) {
        studio.Image().WithRenderer([&](Renderer& renderer, const RenderRequest&) {
            // The list of tasks stays as it is; the new revision is what tells a changed object
            // from the one before, even where the radius is equal.
            renderer.Services().buffer.Get<KeptRadius>() = {kCached, nMore, NewRevision()};
            return S_OK;
        });
    };
    for (const int32_t nMore : {0, 1, 2, 3}) {
        HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE), expected = output;
        Studio fresh(m_picture.Rows());
        // The reference has the wider radius in its setting, 1 + 3 = 4 in the last round. Its
        // means do not report, so m_started holds the starts of m_studio alone.
        testing::SetTasks(fresh.Image(),
                          {MakeMean(kInPlace3, 1), MakeMean(kCached, 1 + nMore), MakeMean(kOwnOutput1, 1)});
        EXPECT_EQ(S_OK, fresh.Render(expected));
        m_started.clear();
        widen(m_studio, nMore);
        EXPECT_EQ(S_OK, m_studio.Render(output));
        EXPECT_TRUE(output == expected) << nMore;
    }
    // The list is cleared in each round, so this is about the last one: kInPlace3, in front of the
    // widened task, did not run again.
    EXPECT_EQ((Tasks{kCached, kOwnOutput1}), m_started);
}

TEST_F(CachesTest, ARequestOfItsOwnDisturbsNothing) {
    for (const TaskID task : {kInPlace3, kInPlace2, kOwnOutput1}) m_studio.Push(Make(task, 1));
    Use(RUN_CACHE_IMAGE);
    Use(RUN_CACHE_DATA);
    // The first round runs the whole list and the second can start at the changed task. The end of
    // the test relies on that snapshot.
    for (int i = 0; i < 2; ++i) {
        Change(kOwnOutput1);
        Render();
    }
    HostPicture waiting(kWidth, kHeight, PF_BGRA32, SRGB_SPACE), untouched = waiting;
    m_studio.Push(std::make_shared<COutputBufferSetting>(waiting.Output()));
    const TaskList before = m_studio.Tasks();
    // The cancel is meant for the buffer's own list, and the request below has to succeed in spite
    // of it.
    m_studio.Image().CancelRunAllTask();

    HostPicture other(20, 10, PF_BGRA64, ROMMRGB_SPACE, false, 2);
    HostPicture output(20, 10, PF_BGRA32, SRGB_SPACE), expected = output;
    // The request only points to this source, so it has to live until the render is over.
    const SourceInfo source{.picture = other.Rows()};
    const RenderRequest request{
        .tasks = {std::make_shared<COutputBufferSetting>(output.Output()), MakeMean(kInPlace2, 2)},
        .pSource = &source};
    EXPECT_EQ(S_OK, m_studio.Image().WithRenderer(
                        [&](Renderer& renderer, const RenderRequest&) { return renderer.Render(request); }));
    Studio fresh(other.Rows());
    fresh.Push(MakeMean(kInPlace2, 2));
    EXPECT_EQ(S_OK, fresh.Render(expected));
    EXPECT_TRUE(output == expected);

    EXPECT_EQ(before, m_studio.Tasks());
    EXPECT_TRUE(waiting == untouched);
    m_studio.Image().StartRunAllTask();
    Change(kOwnOutput1);
    // The snapshot from before the foreign picture still serves, so the last task is the only one
    // to run.
    EXPECT_EQ((Tasks{kOwnOutput1}), Render());
}

TEST_F(CachesTest, OffTheyKeepNothing) {
    m_studio.Push(Make(kInPlace2, 1));
    Render();
    // Measured after a render, so pages that stay in use without the caches count on both sides of
    // the comparison.
    const size_t before = platform::PagesInUse();
    Use(RUN_CACHE_IMAGE);
    Use(RUN_CACHE_DATA);
    Render();
    Render();
    EXPECT_GT(platform::PagesInUse(), before);
    // The pages have to be free as soon as the properties are applied, without another render.
    m_studio.Master().ApplyProperty(kInitialProperties);
    EXPECT_EQ(before, platform::PagesInUse());
}

// The settings of a task stay the same while the analysis it builds on comes out anew.
TEST_F(CachesTest, NewInformationCounts) {
    Use(RUN_CACHE_IMAGE);
    Use(RUN_CACHE_DATA);
    const auto linked = MakeMean(kLinked, 0);
    linked->bFromData = true;
    m_studio.Push(linked);
    m_studio.Push(MakeMean(kInPlace2, 1));
    std::vector<HostPicture> pictures;
    // Four equal rounds give the caches time to fill, the fifth changes the information alone, and
    // the sixth returns to the first value. Each round pushes a new setting object, even for an
    // equal radius.
    for (const int32_t radius : {1, 1, 1, 1, 2, 1}) {
        const auto info = MakeMean(kInfo, radius);
        info->bInfoTask = info->bFromData = true;
        m_studio.Image().PushTasks({}, {info});
        pictures.emplace_back(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
        EXPECT_EQ(S_OK, m_studio.Render(pictures.back()));
    }
    EXPECT_TRUE(pictures[3] == pictures[0]);
    EXPECT_FALSE(pictures[4] == pictures[0]);
    EXPECT_TRUE(pictures[5] == pictures[0]);
}

}  // namespace
}  // namespace pixora
