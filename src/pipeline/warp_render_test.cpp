// The place of warps in a render.
#include "pipeline/masks_testing.h"
#include "runtime/memory_testing.h"
#include "tasks/no_setting_task.h"
#include "warp/warp_apply.h"
#include "warp/warp_generate.h"

namespace pixora::testing {
namespace {

constexpr TaskID kInFront = TASK_NOISE;
constexpr TaskRow kFrontRows[] = {MakeTaskRow<MeanTask<true>>(kInFront, 3)};

// A mean in front of the warp, whose strokes and protection have the identifier 1.
class WarpStudio : public Studio {
public:
    explicit WarpStudio(const HostPicture& photo, const std::function<void(const SourceInfo&)>& inFront = {})
        : Studio(photo.Rows(), Easel::With({RUN_CACHE_IMAGE}),
                 {kFrontRows, WarpGenerateTasks(), WarpApplyTasks(), ShowMaskTasks()}),
          m_size(photo.Rows().Rect()) {
        const auto mean = MakeMean(kInFront, 1);
        mean->atStart = inFront;
        const auto warps = std::make_shared<CWarpGenerateSetting>();
        warps->eTaskID = TASK_GENERATE_WARP;
        CLiquifySetting& liquify = warps->vecLiquifySetting.emplace_back();
        // Touch and Bend send their records with this same identifier; with another one they would
        // not belong to these settings.
        liquify.nWarpMaskID = liquify.nBrushMaskID = 1;
        warps->vecMeshSetting.emplace_back().nWarpMaskID = 1;
        Image().PushTasks({mean, std::make_shared<CNoSettingTask>(TASK_APPLY_WARP)}, {warps});
    }

    HRESULT Touch(int32_t x, int32_t y, LiquifyMode mode = LIQUIFY_RADIAL_1) {
        const LiquifyPointSetting point{
            .nMaskID = 1, .nX = x, .nY = y, .nRadius = 15, .nStrength = 90, .nMode = mode};
        LiquifyMaskInfo record;
        // The record only points to the local `point`, which is valid until this function returns.
        record.liquifyData = {.pPoints = &point, .nCount = 1};
        return Master().AddEffectInfo(0, record);
    }
    HRESULT Bend() {
        // The first two numbers are the middle of the picture: 20 and 15 for one of 40 by 30.
        const MeshPoint point{m_size.right / 2, m_size.bottom / 2, 11, 13};
        MeshDataInfo record;
        record.meshData = {0, MESH_GRID_MOVE, 1, 3, 3, 1, &point};
        return Master().AddEffectInfo(0, record);
    }
    HostPicture Picture(ROI region = {}) {
        // A width of 0, as in the default argument, stands for the whole picture.
        if (region.width == 0) region = {0, 0, m_size.right, m_size.bottom};
        HostPicture output(region.width, region.height, PF_BGRA64, ROMMRGB_SPACE);
        // A failed render is reported here, but the test goes on with whatever `output` holds.
        EXPECT_EQ(S_OK, Render(output, region));
        return output;
    }

private:
    const MVRECT m_size;
};

TEST(WarpRender, MovesTheResultInFrontAndKeepsItsSnapshot) {
    const HostPicture photo = WorkingPhoto(400, 300, 1000, 1);
    // Rendered before any stroke, so this is the photo with just the mean applied. A warp of it
    // must equal a warp behind the mean in one render.
    const HostPicture blurred = WarpStudio(photo).Picture();
    int32_t nRuns = 0;
    MVRECT read;
    WarpStudio studio(photo, [&](const SourceInfo& source) {
        ++nRuns;
        read = source.rectOutput;
    });
    WarpStudio twoSteps(blurred);
    twoSteps.Push(MakeMean(kInFront, 0));

    for (int32_t i = 0; i < 6; ++i) {
        // The first two rounds may run the mean. From the third on it must not run again, so the
        // count starts anew here and has to be 0 after the loop.
        if (i == 2) nRuns = 0;
        for (WarpStudio* s : {&studio, &twoSteps}) s->Touch(150 + 3 * i, 100);
        // The strokes run from x = 150 to 165 at y = 100, inside this region of 40 by 20.
        EXPECT_TRUE(studio.Picture({140, 90, 40, 20}) == twoSteps.Picture({140, 90, 40, 20}));
    }
    EXPECT_EQ(0, nRuns);
    // The last area the mean was asked for: the region from 140, 90 to 180, 110, widened on each
    // side to a multiple of 64.
    EXPECT_EQ((MVRECT{128, 64, 192, 128}), read);
}

TEST(WarpRender, SeesTheStoreAsItWasAtItsStart) {
    const HostPicture photo = WorkingPhoto(80, 60, 1000, 1);
    WarpStudio studio(photo), fresh(photo);
    for (WarpStudio* s : {&studio, &fresh}) {
        s->Push(Showing({MASK_TYPE_WARP, 1}));
        s->Touch(30, 30);
    }
    const auto analysis = MakeMean(kInfo, 0);
    analysis->bInfoTask = true;
    // Adds strokes in the middle of the render. The first picture must not show them, so it is
    // compared with a studio that has not got them yet.
    analysis->atStart = [&](const SourceInfo&) {
        studio.Touch(50, 30, LIQUIFY_PROTECT);
        studio.Touch(20, 20);
    };
    studio.Image().PushTasks({MakeMean(kLinked, 0)}, {analysis});
    EXPECT_TRUE(studio.Picture() == fresh.Picture());

    // The analysis does not run again.
    fresh.Touch(50, 30, LIQUIFY_PROTECT);
    // Both studios now hold the same strokes in the same order, and the next pictures must agree.
    fresh.Touch(20, 20);
    for (int32_t i = 0; i < 2; ++i) EXPECT_TRUE(studio.Picture() == fresh.Picture());
}

TEST(WarpRender, LackOfMemoryLosesNothing) {
    const SwitchesRestored restored;
    // With one worker the allocations come in the same order in each pass.
    UseWorkers(1);
    const HostPicture photo = WorkingPhoto(40, 30, 1000, 1);
    // Step 0 moves the mesh, step 1 protects at x = 10 and step 2 pushes at x = 20.
    const auto edit = [](WarpStudio& studio, int32_t step) {
        return step == 0 ? studio.Bend()
                         : studio.Touch(10 * step, 12, step == 1 ? LIQUIFY_PROTECT : LIQUIFY_PUSH);
    };
    WarpStudio fresh(photo);
    fresh.Touch(20, 20);
    for (int32_t step = 0; step < 3; ++step) edit(fresh, step);
    const HostPicture expected = fresh.Picture();

    RefuseEachAllocation([&](Refusal& refusal) {
        WarpStudio studio(photo);
        studio.Touch(20, 20);
        // Rendered before the refusals begin, so that they meet only the edits and the run after
        // them.
        HostPicture output = studio.Picture();
        studio.Push(std::make_shared<COutputBufferSetting>(output.Output()));
        // Lives outside the lambda, because it tells afterwards how far the edits got.
        int32_t step = 0;
        const HRESULT hr = refusal.During([&]() -> HRESULT {
            // A failing edit leaves before the increment, so `step` still names it.
            for (; step < 3; ++step) CHECK_HR(edit(studio, step));
            return studio.Master().RunAllTask(0, {});
        });
        // Repeats the failed edit and makes those after it: a failure in step 1 leaves 1 and 2 to
        // do. If only the run failed, `step` is 3 and nothing is repeated.
        for (; step < 3; ++step) edit(studio, step);
        // After a failure a new render must give the full result; otherwise the run itself has to
        // have filled `output`.
        EXPECT_TRUE((FAILED(hr) ? studio.Picture() : output) == expected);
    });
}

}  // namespace
}  // namespace pixora::testing
