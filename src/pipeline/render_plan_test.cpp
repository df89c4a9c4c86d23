/*
 * Checks how renders are planned, cut into blocks and finished, from two sides. Some tests push
 * settings into a Studio and compare pixels, or record through atStart callbacks which rectangles
 * the tasks see and in what order. Others ask Planner for a plan alone and inspect its rectangles,
 * blocks and groups. The finishing tasks here do plain byte work, so their results can be
 * predicted, and they keep static records that a test has to clear or reset itself.
 */
#include "pipeline/render_plan.h"

#include "pipeline/block_plan.h"
#include "pipeline/pipeline_testing.h"

namespace pixora {
namespace {

using namespace testing;

// Carries any task ID together with a crop region. The vignette and histogram tests use it with
// the default region, because they only need the ID.
struct CropSetting final : CBaseCropSetting {
    explicit CropSetting(TaskID task, CropRegion region = {}) {
        eTaskID = task;
        // The cast selects the CropRegion base, so this assignment sets the region and leaves the
        // task ID just stored untouched.
        static_cast<CropRegion&>(*this) = region;
    }
    std::shared_ptr<CBaseTaskInfo> DeepCopy() const override { return std::make_shared<CropSetting>(*this); }
    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_NOTIMPL; }
};

// Copies or inverts pixels and remembers what it was asked for.
template <bool kCrop>
struct FinishTask final : CFinishTaskProcessor {
    static inline std::vector<PicturePart> s_parts;
    // A failure stored here is returned by Finish after the part is recorded and before a pixel is
    // written. It is static, so it lasts until a test sets it back.
    static inline HRESULT s_hr = S_OK;

    HRESULT Finish(const CBaseTaskInfo&, const PicturePart& part, const HostRows& source,
                   const HostRows& destination) const override {
        s_parts.push_back(part);
        if (FAILED(s_hr)) return s_hr;
        // Crop cuts its rectangle out of the source. Vignette gets rows that are already cropped,
        // so its part only says where they lie within the crop.
        const HostRows in = kCrop ? source.Sub(part.rect) : source;
        const PixelLayout from = PixelLayoutOf(in.ePixelFormat), to = PixelLayoutOf(destination.ePixelFormat);
        // Crop insists on four channels at its input, which holds the renderer to its promise to
        // render BGRA before finishing. The sample size must match because bytes are moved without
        // conversion.
        if ((kCrop && from.nChannel != 4) || from.nSampleBytes != to.nSampleBytes) return E_INVALIDARG;
        for (int32_t y = 0; y < destination.nHeight; ++y) {
            for (int32_t x = 0; x < destination.nWidth; ++x) {
                for (int32_t i = 0; i < to.BytesPerPixel(); ++i) {
                    // Input and output step by their own pixel sizes, so BGRA32 can become BGR24:
                    // pixel 2 is read from byte 8 and written to byte 6, and the fourth sample is
                    // dropped.
                    const uint8_t byte = in.Row(y)[x * from.BytesPerPixel() + i];
                    destination.Row(y)[x * to.BytesPerPixel() + i] = kCrop ? byte : ~byte;
                }
            }
        }
        return S_OK;
    }
};
using Crop = FinishTask<true>;
using Vignette = FinishTask<false>;

// Studio and Planner know crop and vignette only through this table. CropWithoutItsEffectFails
// leaves it out on purpose.
constexpr TaskRow kFinishTasks[] = {MakeTaskRow<Crop>(TASK_CROP_ROTATE, 3),
                                    MakeTaskRow<Vignette>(TASK_POST_VIGNETTE, 3)};

TEST(RenderPlan, CropAndVignetteFinishThePicture) {
    constexpr int32_t kWidth = 50, kHeight = 40;
    const MVRECT cut{7, 5, 37, 33};
    // MVRECT holds edges and CropRegion an angle, a start and a size: 37 - 7 gives 30 columns and
    // 33 - 5 gives 28 rows.
    const CropRegion region{0, cut.left, cut.top, cut.Width(), cut.Height()};
    HostPicture srgb(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1);
    HostPicture romm(kWidth, kHeight, PF_BGRA64, ROMMRGB_SPACE, true, 1);
    struct Target {
        PixelFormat format;
        ColorSpace space;
    };
    for (HostPicture* source : {&srgb, &romm}) {
        for (const Target& target : {Target{PF_BGR24, SRGB_SPACE},
                                     {PF_BGRA32, SRGB_SPACE},
                                     {PF_BGRA64, SRGB64_SPACE},
                                     {PF_BGRA64, ROMMRGB_SPACE}}) {
            // Pushed tasks add up within a studio, so each pair of source and target starts with a
            // new one.
            Studio studio(source->Rows(), kInitialProperties, {kFinishTasks});
            HostPicture whole(kWidth, kHeight, target.format, target.space);
            EXPECT_EQ(S_OK, studio.Render(whole));
            HostPicture output(cut.Width(), cut.Height(), target.format, target.space), expected = output;
            // The expected crop is cut from an uncropped render in the same target format. Any
            // colour conversion is thus in both pictures, and only the cropping is compared.
            expected.Paste(whole, cut);

            studio.Push(std::make_shared<CropSetting>(TASK_CROP_ROTATE, region));
            EXPECT_EQ(S_OK, studio.Render(output));
            EXPECT_TRUE(output == expected);
            // A mean with margin 0 must leave the pixels as they are, so the same expectation also
            // covers a crop that follows a block task.
            studio.Push(MakeMean(kInPlace3, 0));
            EXPECT_EQ(S_OK, studio.Render(output));
            EXPECT_TRUE(output == expected);

            studio.Push(std::make_shared<CropSetting>(TASK_POST_VIGNETTE));
            EXPECT_EQ(S_OK, studio.Render(output));
            for (int32_t y = 0; y < cut.Height(); ++y) {
                uint8_t* row = expected.Rows().Row(y);
                for (int32_t i = 0; i < cut.Width() * PixelLayoutOf(target.format).BytesPerPixel(); ++i) {
                    // Every byte is inverted as Vignette does it, the fourth sample included where
                    // the format has one.
                    row[i] = ~row[i];
                }
            }
            EXPECT_TRUE(output == expected);
        }
    }

    Studio studio(srgb.Rows(), kInitialProperties, {kFinishTasks});
    studio.Push(std::make_shared<CropSetting>(TASK_CROP_ROTATE, region));
    studio.Push(std::make_shared<CropSetting>(TASK_POST_VIGNETTE));
    // One column more than the crop has, 31 instead of 30, must be turned down before anything is
    // written.
    HostPicture larger(cut.Width() + 1, cut.Height(), PF_BGRA32, SRGB_SPACE), untouched = larger;
    EXPECT_EQ(E_INVALIDARG, studio.Render(larger));
    EXPECT_TRUE(larger == untouched);

    // A part of the crop
    HostPicture part(10, 8, PF_BGRA32, SRGB_SPACE);
    // The renders above have filled both lists, and the checks below read the first entry.
    Crop::s_parts.clear();
    Vignette::s_parts.clear();
    EXPECT_EQ(S_OK, studio.Render(part, {cut.left + 3, cut.top + 2, 10, 8, 0}));
    // Only the wanted 10 x 8 pixels are rendered, so the crop starts at the origin of that small
    // picture and not at 3, 2.
    EXPECT_EQ((MVRECT{0, 0, 10, 8}), Crop::s_parts.at(0).rect);
    // The vignette depends on the place within the whole crop: the region starts 3 columns and 2
    // rows inside it, and nWidth stays 30 although only 10 columns are made.
    EXPECT_EQ((MVRECT{3, 2, 13, 10}), Vignette::s_parts.at(0).rect);
    EXPECT_EQ(cut.Width(), Vignette::s_parts.at(0).nWidth);

    Crop::s_hr = E_OUTOFMEMORY;
    EXPECT_EQ(E_OUTOFMEMORY, studio.Render(part, {cut.left, cut.top, 10, 8, 0}));
    // Without this reset each later Crop in the same process would fail too.
    Crop::s_hr = S_OK;
}

TEST(RenderPlan, CropWithoutItsEffectFails) {
    HostPicture srgb(20, 20, PF_BGRA32, SRGB_SPACE, false, 1), output(5, 5, PF_BGRA32, SRGB_SPACE);
    HostPicture untouched = output;
    Studio studio(srgb.Rows());
    studio.Push(std::make_shared<CropSetting>(TASK_CROP_ROTATE, CropRegion{0, 1, 1, 5, 5}));
    EXPECT_EQ(E_FAIL, studio.Render(output));
    EXPECT_TRUE(output == untouched);
}

// Plans for a picture whose pixels nobody reads.
class Planner {
public:
    Planner(int32_t width, int32_t height, PropertyBlock properties = kInitialProperties)
        : m_properties(properties) {
        BufferData picture;
        static uint8_t pixel;
        // One byte stands for the whole picture, whatever size is claimed. That holds only as long
        // as Planner plans and never renders.
        picture.pBuffer = &pixel;
        picture.nWidth = width;
        picture.nHeight = height;
        m_source.picture = picture;
    }
    // Takes the steps in the renderer's order: the region and task list first, then PlanTasks,
    // then PlanGroups, here as for a render with caches.
    HRESULT Plan(const ROI& region, const TaskList& tasks, RenderPlan& plan) {
        const PlannedImage image{m_source, m_factory, m_cache, m_properties};
        const HRESULT hr = RenderPlanner(image).Plan(region, tasks, plan);
        if (FAILED(hr)) return hr;
        const BlockPlanner blocks(image);
        blocks.PlanTasks(plan);
        return blocks.PlanGroups(plan, true);
    }

private:
    SourceInfo m_source;
    PropertyBlock m_properties;
    // Members are built in the order of their declaration, so the table, engines, kept data and
    // services must stay above the factory that is constructed from them.
    const TaskTable m_table{{kOutputTasks, kCacheTasks, kMeanTasks, kFinishTasks}};
    CEffectHandler m_engines;
    Kept m_kept;
    ImageServices m_services{m_kept};
    CTaskProcessorFactory m_factory{m_table, m_engines, m_services};
    CImageCacheManager m_cache;
};

TEST(RenderPlan, CutsLargePicturesIntoBlocks) {
    const SwitchesRestored restored;
    struct Case {
        int32_t width, height, workers;
        bool bSideBySide, bDivide;
        size_t blocks;
    };
    // With one worker 5000 x 5000, or 25,000,000 pixels, stay one block, and so do 12,000,000 when
    // blocks run side by side. The picture of three rows gets three blocks despite eight workers,
    // since a block needs a row. The last case has 10,000,000,000 pixels, more than 32 bits can
    // count.
    for (const Case& c : {Case{5000, 5000, 1, false, false, 1},
                          {5000, 5001, 2, false, false, 2},
                          {4000, 3000, 1, true, false, 1},
                          {4000, 3001, 2, true, false, 2},
                          {10000, 9999, 4, false, false, 4},
                          {10000, 10000, 4, true, false, 8},
                          {10000, 10000, 4, false, true, 8},
                          {6000, 5000, 4, false, true, 2},
                          {6000, 5000, 2, true, true, 2},
                          {200'000'000, 3, 8, false, false, 3},
                          {100'000, 100'000, 4, false, false, 8}}) {
        UseWorkers(c.workers);
        // The expected counts belong to exactly this number of workers, so the case means nothing
        // with another.
        if (g_ThreadPoolPtr.Get()->WorkerCount() != c.workers) continue;  // fewer processors
        PropertyBlock properties = kInitialProperties;
        // The switch has the opposite sense: the renderer runs blocks side by side when RUN_SBMT
        // is off.
        properties[RUN_SBMT] = !c.bSideBySide;
        properties[RUN_BLOCK_DIVIDE] = c.bDivide;
        RenderPlan plan;
        EXPECT_EQ(S_OK, Planner(c.width, c.height, properties).Plan({}, {}, plan));
        EXPECT_EQ(c.blocks, plan.blocks.size()) << c.width << ' ' << c.height << ' ' << c.workers;
        // An empty region stands for the whole picture, so the last block has to end at its last
        // row.
        EXPECT_EQ(c.height, plan.blocks.back().bottom);

        RenderPlan histogram;
        const TaskList tasks{std::make_shared<CropSetting>(TASK_LEVEL_HISTOGRAM)};
        EXPECT_EQ(S_OK, Planner(c.width, c.height, properties).Plan({}, tasks, histogram));
        // A histogram needs the picture in one piece, so the same sizes must not be cut.
        EXPECT_EQ(1u, histogram.blocks.size());
    }
}

TEST(RenderPlan, TurnedRegions) {
    struct Case {
        ROI region;
        MVRECT box;
    };
    // The region turns about its left top corner, and a positive angle lifts its right end. At 90
    // degrees the 20 columns reach up from row 60 to 40 and the 10 rows reach right from 50 to 60.
    // At 30 degrees the far corners lie at 72.32 and 68.66, which round to 72 and 69. The last
    // region would start at row -1 and is clipped to 0.
    for (const Case& c : {Case{{50, 60, 20, 10, 0}, {50, 60, 70, 70}},
                          {{50, 60, 20, 10, 720}, {50, 60, 70, 70}},
                          {{50, 60, 20, 10, 90}, {50, 40, 60, 60}},
                          {{50, 60, 20, 10, 450}, {50, 40, 60, 60}},
                          {{50, 60, 20, 10, 180}, {30, 50, 50, 60}},
                          {{50, 60, 20, 10, 270}, {40, 60, 50, 80}},
                          {{50, 60, 20, 10, -90}, {40, 60, 50, 80}},
                          {{50, 60, 20, 10, 30}, {50, 50, 72, 69}},
                          {{0, 19, 20, 10, 90}, {0, 0, 10, 19}}}) {
        RenderPlan plan;
        EXPECT_EQ(S_OK, Planner(100, 100).Plan(c.region, {}, plan)) << c.region.angle;
        EXPECT_EQ(c.box, plan.rectSource) << c.region.angle;
    }

    // A region may be wider than the picture.
    const TaskList quarter{std::make_shared<CropSetting>(TASK_CROP_ROTATE, CropRegion{90, 0, 100, 100, 40}),
                           std::make_shared<COutputBufferSetting>()};
    RenderPlan plan;
    EXPECT_EQ(S_OK, Planner(40, 100).Plan({}, quarter, plan));
    EXPECT_EQ((MVRECT{0, 0, 40, 100}), plan.rectSource);
}

TEST(RenderPlan, APictureMayBeAsWideAsItsTypeAllows) {
    RenderPlan plan;
    // The right edge is INT32_MAX itself, so one more column would overflow. Float steps by 128 at
    // this size and could not hold these edges.
    EXPECT_EQ(S_OK, Planner(INT32_MAX, 3).Plan({INT32_MAX - 5, 0, 5, 3, 0}, {}, plan));
    EXPECT_EQ((MVRECT{INT32_MAX - 5, 0, INT32_MAX, 3}), plan.rectSource);
}

TEST(RenderPlan, TasksBehindAMarginSeeOnlyTheirBlock) {
    HostPicture srgb(12, 300, PF_BGRA32, SRGB_SPACE, false, 1), output(4, 6, PF_BGRA32, SRGB_SPACE);
    Studio studio(srgb.Rows());
    std::vector<MVRECT> seen;
    for (const auto& mean : {MakeMean(kInPlace3, 100), MakeMean(kInPlace5, 0)}) {
        mean->atStart = [&](const SourceInfo& source) {
            seen.insert(seen.end(), {source.rectInput, source.rectOutput});
        };
        studio.Push(mean);
    }
    EXPECT_EQ(S_OK, studio.Render(output, {2, 150, 4, 6, 0}));
    const MVRECT block{2, 150, 6, 156};
    // The first mean reads 100 pixels around the block: rows 50 to 256, and columns clipped to 0
    // and 12. Its output and both rectangles of the second mean are the bare block, so the margin
    // does not reach tasks that come later.
    EXPECT_EQ((std::vector<MVRECT>{{0, 50, 12, 256}, block, block, block}), seen);
}

TEST(RenderPlan, TasksInFrontOfAMarginMakeEachRowOnce) {
    HostPicture srgb(12, 300, PF_BGRA32, SRGB_SPACE, false, 1), output(12, 300, PF_BGRA32, SRGB_SPACE);
    Studio studio(srgb.Rows());
    // Room for 101 rows of 12 pixels, so 300 rows become three blocks of 100.
    studio.Image().SetPixelsPerBlock(12 * 101);
    std::vector<MVRECT> made;
    const auto first = MakeMean(kInPlace3, 1);
    first->atStart = [&](const SourceInfo& source) { made.push_back(source.rectOutput); };
    studio.Push(first);
    studio.Push(MakeMean(kInPlace5, 60));
    const SwitchesRestored restored;
    // The expected list fixes the order of the blocks, and the callback appends without a lock, so
    // one worker has to run them all.
    UseWorkers(1);
    EXPECT_EQ(S_OK, studio.Render(output));
    // The second task needs 60 rows below each block, so the first one makes 160 rows for the
    // block that ends at 100. The next block needs rows 40 to 260, of which the first 160 exist
    // already, and the last one adds what remains up to 300.
    EXPECT_EQ((std::vector<MVRECT>{{0, 0, 12, 160}, {0, 160, 12, 260}, {0, 260, 12, 300}}), made);
}

// Touches no pixels and only reports that it ran. The kind is a template argument, so one class
// can stand in the table as a front, late front or tail task.
template <const TaskKind& kKind>
struct Step final : EffectTask<CBaseEffect, MeanSetting> {
    Step() : EffectTask(kKind) {}
    HRESULT Process(const Call& call) const override {
        call.setting.atStart(call.source);
        return S_OK;
    }
};

TEST(RenderPlan, StepsRunOnceAroundTheBlocks) {
    constexpr TaskRow kSteps[] = {MakeTaskRow<Step<kLateFrontTask>>(TASK_LENS_CORRECT_INFO, 3),
                                  MakeTaskRow<Step<kFrontTask>>(TASK_NOISE_INFO, 3),
                                  MakeTaskRow<Step<kTailTask>>(TASK_RELEASE_DENOISE, 3)};
    HostPicture srgb(20, 20, PF_BGRA32, SRGB_SPACE, false, 1), output(4, 4, PF_BGRA32, SRGB_SPACE);
    Studio studio(srgb.Rows(), kInitialProperties, {kSteps});
    // The region has 16 pixels, which makes two blocks, so a task that runs per block shows up
    // twice in the order.
    studio.Image().SetPixelsPerBlock(10);
    std::vector<TaskID> order;
    // Pushed in an order that differs from the expected one, to show that the kinds decide and not
    // the list.
    for (const TaskID task : {TASK_RELEASE_DENOISE, kInPlace3, TASK_LENS_CORRECT_INFO, TASK_NOISE_INFO}) {
        const auto mean = MakeMean(task, 2);
        mean->atStart = [&order, task](const SourceInfo& source) {
            order.push_back(task);
            // The region 5, 5, 9, 9 grown by the margin 2 of the one block task. The other three
            // steps carry a 2 as well, yet add nothing.
            EXPECT_EQ((MVRECT{3, 3, 11, 11}), source.render.rectFront);
            EXPECT_EQ(20, source.nMasterWidth);
        };
        studio.Push(mean);
    }
    EXPECT_EQ(S_OK, studio.Render(output, {5, 5, 4, 4, 0}));
    EXPECT_EQ(
        (std::vector{TASK_NOISE_INFO, TASK_LENS_CORRECT_INFO, kInPlace3, kInPlace3, TASK_RELEASE_DENOISE}),
        order);
}

TEST(RenderPlan, GroupsTasksAndTheirMargins) {
    const TaskList tasks{MakeMean(kInPlace3, 3),   MakeMean(kInPlace5, 5),
                         MakeMean(kOwnOutput4, 4), MakeMean(kInPlace2, 2),
                         MakeMean(kOwnOutput1, 1), std::make_shared<COutputBufferSetting>()};
    RenderPlan plan;
    EXPECT_EQ(S_OK, Planner(100, 100).Plan({50, 50, 20, 45, 0}, tasks, plan));
    // The groups are planned backwards from the output, each growing the rectangle by its margin
    // for the group before it. The left edge goes 50, 49, 47, 43, 38 and 35 for the margins 1, 2,
    // 4, 5 and 3. The bottom goes 95, 96 and 98, then would be 102 and stays at the picture's 100.
    ASSERT_EQ(5u, plan.groups.size());
    EXPECT_EQ((MVRECT{50, 50, 70, 95}), plan.groups[4].out[0]);
    EXPECT_EQ((MVRECT{49, 49, 71, 96}), plan.groups[3].out[0]);
    EXPECT_EQ((MVRECT{47, 47, 73, 98}), plan.groups[2].out[0]);
    EXPECT_EQ((MVRECT{43, 43, 77, 100}), plan.groups[1].out[0]);
    EXPECT_EQ((MVRECT{38, 38, 82, 100}), plan.groups[0].out[0]);
    EXPECT_EQ((MVRECT{35, 35, 85, 100}), plan.groups[0].in[0]);
    EXPECT_EQ(plan.rectFront, plan.groups[0].in[0]);

    // Effects that nobody looks at do not run.
    RenderPlan unseen;
    EXPECT_EQ(S_OK, Planner(100, 100).Plan({}, {tasks.begin(), tasks.end() - 1}, unseen));
    EXPECT_TRUE(unseen.groups.empty());
}

}  // namespace
}  // namespace pixora
