// Each twin against the task that it stands in for.
#include <algorithm>
#include <numeric>

#include "effects/tone/tone.h"
#include "example_testing.h"
#include "opencl/memory_pool.h"
#include "opencl/opencl_testing.h"
#include "pipeline/all_tasks.h"
#include "pixel/pixel_testing.h"
#include "tasks/task_testing.h"

namespace pixora::host {
namespace {

using namespace testing;
using Pixels = GuardedPlane<uint16_t>;
using Counts = OclLayer::Counts;

// In levels of 65535.
struct Bound {
    int32_t nLargest = 0;
};

struct Twin {
    std::string name;
    TaskList tasks;   // the last is the twin, those before measure for it
    Counts launches;  // for one block
    Bound bound;
};

const std::vector<Twin>& Twins() {
    const Counts mapping{{"DoMappingAvoidHueShiftEX_Fast", 1}};
    static const std::vector<Twin> twins{
        {"tone_weak", {TaskWith<CToneSetting>(TASK_TONE, 6, 5, -3, 2, 4)}, mapping},
        {"tone_extreme", {TaskWith<CToneSetting>(TASK_TONE, 7, 100, 100, -100, 100)}, mapping},
        {"tone_8", {TaskWith<CToneSetting>(TASK_TONE, 8, -100, -100, 100, -100)}, mapping},
    };
    return twins;
}

Pixels Noise(int32_t width, int32_t height) {
    return Pixels(width, height, 4, 12).FillWithNoise(width);
}

Pixels Portrait() {
    const Picture picture = LoadSample(kPortrait, 301);
    WorkingPicture working;
    EXPECT_EQ(MakeWorkingPicture(Describe(picture), working), S_OK);
    Pixels pixels(picture.width, picture.height);
    PixelBuffer buffer = BufferOf(pixels.View());
    EXPECT_EQ(ReadHostRows(working.rows, buffer.Rect(), buffer), S_OK);
    return pixels;
}

// Runs the tasks on a view inside a larger block, on the processor if there is no pool. Answers the whole
// block.
Pixels RunTasks(const TaskList& tasks, Pixels picture, CMemoryPool* pPool = nullptr,
                HRESULT hrExpected = S_OK) {
    const PixelBuffer whole = BufferOf(picture.View());
    SourceInfo source = TaskRig::SourceOf(whole);
    source.render.pOpenCL = pPool;
    Pixels result = Noise(whole.nWidth + 5, whole.nHeight + 3);
    const auto block = pPool ? pPool->AllocPlane<uint16_t>(whole.nWidth + 5, whole.nHeight + 3, 4)
                             : OclPlane<uint16_t>{result.View()};
    const auto toHost = [&] { pPool ? pPool->ToHost(block.first) : void(); };
    toHost();
    CopyPlane<uint16_t>(result.View(), block);
    PixelBuffer view = BufferOf(block).Sub({3, 2, whole.nWidth + 3, whole.nHeight + 2});
    CopyPlane<uint16_t>(whole.View(), view.View());

    TaskRig rig(AllTasks(), pPool ? TwinRows::All : TwinRows::None);
    HRESULT hr = S_OK;
    for (const auto& task : tasks) hr = FAILED(hr) ? hr : rig.Run(*task, source, view, view);
    EXPECT_EQ(hr, hrExpected);
    toHost();
    CopyPlane<uint16_t>(block, result.View());
    return result;
}

void ExpectWithin(const Bound& bound, Pixels expected, Pixels result) {
    const Plane<uint16_t> a = expected.View(), b = result.View();
    int32_t nLargest = 0, nChangedBeside = 0;
    for (int32_t y = 0; y < a.height; ++y) {
        for (int32_t i = 0; i < a.width * 4; ++i) {
            const int32_t difference = std::abs(a.Row(y)[i] - b.Row(y)[i]);
            const bool bColourOfView =
                i % 4 < 3 && y >= 2 && y < a.height - 1 && i / 4 >= 3 && i / 4 < a.width - 2;
            nChangedBeside += !bColourOfView && difference;
            nLargest = std::max(nLargest, difference);
        }
    }
    EXPECT_EQ(nChangedBeside, 0) << "alpha, or pixels outside the view";
    EXPECT_LE(nLargest, bound.nLargest);
}

void ExpectAsOnTheProcessor(const Twin& twin, const Pixels& picture, const OclTarget& target) {
    SCOPED_TRACE(twin.name + ", " + Text(picture.View().Rect()) +
                 (target.bSharedMemory ? ", shared memory" : ""));
    CMemoryPool pool(target);
    Layer().Reset();
    ExpectWithin(twin.bound, RunTasks(twin.tasks, picture), RunTasks(twin.tasks, picture, &pool));
    EXPECT_EQ(Layer().Launches(), twin.launches);
}

class TwinTest : public ::testing::TestWithParam<Twin> {};

TEST_P(TwinTest, EqualsTheProcessor) {
    const OclSession session;
    for (const Pixels& picture :
         {Portrait(), Noise(333, 257), Noise(1, 1), Noise(5, 130), Noise(131, 7), Noise(17, 5)}) {
        for (const int32_t nLevel : {0, 3})
            ExpectAsOnTheProcessor(GetParam(), picture, session.Select(nLevel));
    }
}

INSTANTIATE_TEST_SUITE_P(OpenCL, TwinTest, ::testing::ValuesIn(Twins()),
                         [](const auto& info) { return info.param.name; });

void PrintTo(const Twin& twin, std::ostream* text) {
    *text << twin.name;
}

// The device has no shared memory, whatever the level asks for.
TEST(OpenCLTwins, StayInsideTheirBuffers) {
    OnOclgrind([](const OclSession& session) {
        for (const Twin& twin : Twins()) ExpectAsOnTheProcessor(twin, Noise(67, 45), session.Select(3));
    });
}

TEST(OpenCLTwins, GiveKnownColours) {
    using Rgb = std::array<uint16_t, 3>;
    const struct {
        std::shared_ptr<CBaseTaskInfo> task;
        Rgb in, out;
        int32_t nBound = 0;
    } cases[] = {
        {TaskWith<CToneSetting>(TASK_TONE, 6, 20, -10, 15, 25), {30000, 20000, 10000}, {39828, 26948, 14067}},
        {TaskWith<CToneSetting>(TASK_TONE, 7, 20, -10, 15, 25), {30000, 20000, 10000}, {39828, 26948, 14067}},
        {TaskWith<CToneSetting>(TASK_TONE, 8, 20, -10, 15, 25), {30000, 20000, 10000}, {40172, 27151, 14130}},
    };
    const OclSession session;
    CMemoryPool pool(session.Select());
    for (const auto& [task, in, out, nBound] : cases) {
        Pixels pixel(1, 1);
        std::ranges::reverse_copy(in, &pixel.At(0, 0));
        Layer().Reset();
        Pixels result = RunTasks({task}, pixel, &pool);
        EXPECT_EQ(Layer().Launches().size(), 1u);
        for (int c = 0; c < 3; ++c)
            EXPECT_NEAR(result.At(3, 2, 2 - c), out[c], nBound) << "task " << task->eTaskID;
    }
}

}  // namespace
}  // namespace pixora::host
