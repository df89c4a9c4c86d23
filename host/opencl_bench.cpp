// What twins and the frame around them cost. The device of the tests is the processor itself.
#include "effects/colour/hsl.h"
#include "effects/colour/white_balance.h"
#include "effects/light/saturation.h"
#include "effects/tone/exposure.h"
#include "effects/tone/tone.h"
#include "example.h"
#include "opencl/memory_pool.h"
#include "pipeline/all_tasks.h"
#include "pixel/pixel_testing.h"
#include "platform/clock.h"
#include "runtime/bench_support.h"
#include "runtime/configuration.h"
#include "strategies/box_blur.h"
#include "strategies/box_blur_opencl.h"
#include "tasks/task_testing.h"

namespace pixora::host {
namespace {

using testing::BufferOf;
using testing::TaskRig;
using testing::TaskWith;

// A task in place on a block that comes from the host and goes back to it.
void RunTwin(benchmark::State& state, std::shared_ptr<CBaseTaskInfo> task, int32_t width, int32_t height) {
    // Made first and so destroyed last, after the pool and the rigs that are built below.
    const OclShare share;
    SelectOclDevice(0);
    // The level counts while the pool is made and is set back to 0 at once, so the global does not
    // carry it into the next benchmark.
    g_nOCLDevVersion = static_cast<int32_t>(state.range(0));
    CMemoryPool pool(GetOclTarget());
    g_nOCLDevVersion = 0;
    const bench::Picture picture(width, height);
    const auto block = pool.AllocPlane<uint16_t>(width, height, 4);
    // The host writes into the block next, so it has to be on the host's side first.
    pool.ToHost(block.first);
    CopyPlane<uint16_t>(picture.View(), block);

    PixelBuffer buffer = BufferOf(block);
    SourceInfo source = TaskRig::SourceOf(buffer);
    source.render.pOpenCL = &pool;
    TaskRig device(AllTasks(), TwinRows::All);
    const auto run = [&] {
        Check(device.Run(*task, source, buffer, buffer));
        pool.ToHost(block.first);
    };
    // One run before the measurement gives the picture to compare and keeps first-time costs out
    // of the timing. The task works in place, so later rounds edit what the last one left, and
    // their results no longer fit the expected one.
    run();
    // The processor edits the picture itself. From here on it holds the expected result; the block
    // got its copy of the source before.
    Check(TaskRig(AllTasks()).Run(*task, BufferOf(picture.View())));
    const auto isNear = [](int a, int b) { return std::abs(a - b) <= 2; };
    // Compares the planes as one run of samples and lets each differ by 2 steps.
    if (!std::equal(block.first, block.Row(height), picture.View().first, isNear))
        return state.SkipWithError("the device gives another picture");
    bench::Measure(state, int64_t{width} * height, run);
}

// With the sums of the rows, on planes that are on the device.
void BoxBlur(benchmark::State& state) {
    constexpr int32_t kWidth = 6000, kHeight = 4000;
    const auto radius = static_cast<int32_t>(state.range(0));
    const OclShare share;
    SelectOclDevice(0);
    CMemoryPool pool(GetOclTarget());
    const auto plane = pool.AllocPlane<uint16_t>(kWidth, kHeight),
               blur = pool.AllocPlane<uint16_t>(kWidth, kHeight);
    pool.ToHost(plane.first);
    // The generator starts from its default seed, so each run of the benchmark blurs the same
    // noise.
    std::generate(plane.first, plane.Row(kHeight), std::minstd_rand());
    std::vector<uint16_t> expected(size_t{kWidth} * kHeight);
    Check(CFastBlurStrategy().BlurLuminance(plane.first, expected.data(), kWidth, kHeight, kWidth, radius));

    // A new strategy for each round, so nothing it has worked out can be carried over. The plane
    // is only read, so the rounds do equal work.
    const auto run = [&] { CBlurStrategyOCL(pool, plane).BlurLuminance(blur, radius); };
    run();
    pool.ToHost(blur.first);
    // Here the device has to match the processor to the last bit, unlike in RunTwin.
    if (!std::equal(expected.begin(), expected.end(), blur.first))
        return state.SkipWithError("the device gives another blur");
    bench::Measure(state, int64_t{kWidth} * kHeight, run);
}

// One slider moves while all groups are in use. The single pixel takes the tables to the device once more.
void HslCurves(benchmark::State& state) {
    const OclShare share;
    SelectOclDevice(0);
    CMemoryPool pool(GetOclTarget());
    CHSVSetting setting;
    setting.nSaturation[1] = setting.nLuminance[5] = setting.nMasterSaturation = 30;
    TaskRig device(AllTasks(), TwinRows::All);
    // Starts from the same pixel each time, so results do not pile up. Both rigs are given the
    // pool; TwinRows::All is what sets the device's rig apart.
    const auto run = [&](TaskRig& rig) {
        std::array<uint16_t, 4> pixel{10000, 20000, 30000, 0};
        PixelBuffer buffer = BufferOf({pixel.data(), 1, 1, 4, 4});
        SourceInfo source = TaskRig::SourceOf(buffer);
        source.render.pOpenCL = &pool;
        Check(rig.Run(setting, source, buffer, buffer));
        return pixel[0];
    };
    // Compares the first channel alone, with a margin of 16 steps.
    if (TaskRig cpu(AllTasks()); std::abs(run(device) - run(cpu)) > 16)
        return state.SkipWithError("the device gives another colour");
    bench::Measure(state, 1, [&] {
        // Switches between 30 and 31, so the setting of one round never equals that of the round
        // before, and tables kept from that cannot be reused.
        setting.nSaturation[1] ^= 1;
        run(device);
    });
}

void Tone(Editor& e) {
    e.task.toneSetting = {.nWhitePoint = 20, .nBlackPoint = -10, .nBrightness = 15, .nContrast = 25};
    e.Push(TASK_TONE);
}

// An engine with tone on a picture, on the device or without it.
struct TonedPhoto {
    TonedPhoto(const Picture& pixels, bool openCL)
        : photo(*engine, 1, pixels), editor(photo, 1, pixels), result(pixels) {
        // The device is chosen before the first render, which the constructor does itself. A later
        // Render() thus times a repeat, with the result already filled.
        if (openCL) UseDevice(*engine, 0);
        editor.Apply(Tone);
        Render();
    }
    double Render() {
        const double start = platform::Seconds();
        Check(editor.Run(OutputInto(result)));
        return platform::Seconds() - start;
    }

    // The members are built in this order and destroyed in reverse: photo needs the engine, and
    // editor needs the photo.
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    Photo photo;
    Editor editor;
    Picture result;
};

void Preview(benchmark::State& state) {
    const Picture picture = LoadSample(kLandscape, 1936);
    TonedPhoto cpu(picture, false), device(picture, true);
    if (cpu.result.pixels != device.result.pixels)
        return state.SkipWithError("the device gives another picture");
    // The best round of each side counts, as disturbances can only add time. 12 ms with the device
    // and 10 ms without it are reported as 2 ms more.
    double with = 1e9, without = 1e9;
    for (auto _ : state) {
        const double seconds = device.Render();
        state.SetIterationTime(seconds);
        with = std::min(with, seconds);
        // The processor's turn lies in the same loop, so both sides meet the same load, but its
        // time does not enter the reported iteration.
        without = std::min(without, cpu.Render());
    }
    state.counters["ms more"] = (with - without) * 1000;
}

// Devices and programs go with the engine, so each round starts anew. Only the first loads the runtime.
void First(benchmark::State& state) {
    const Picture picture = LoadSample(kLandscape, 200);
    const Picture expected = TonedPhoto(picture, false).result;
    for (auto _ : state) {
        // The temporary dies at the end of the condition, so a round covers creating the engine,
        // the first render and taking everything down again.
        if (TonedPhoto(picture, true).result.pixels != expected.pixels)
            state.SkipWithError("the device gives another picture");
    }
}

void AddTwin(const char* name, const std::shared_ptr<CBaseTaskInfo>& task, int32_t width = 6000,
             int32_t height = 4000) {
    // The two arguments are the levels that RunTwin reads with state.range(0). A single pixel gets
    // 1000 rounds, since one alone is too short to time well.
    benchmark::RegisterBenchmark(name, RunTwin, task, width, height)
        ->ArgName("level")
        ->Arg(0)
        ->Arg(3)
        ->MeasureProcessCPUTime()
        ->UseManualTime()
        ->Iterations(width > 1 ? 6 : 1000)
        ->Unit(benchmark::kMillisecond);
}

// Its initialiser registers the benchmarks before main starts; the value itself says nothing.
const bool kRegistered = [] {
    const auto tone = TaskWith<CToneSetting>(TASK_TONE, 8, 20, -10, 15, 25);
    AddTwin("OpenCL/Tone", tone);
    // Tone on one pixel: hardly any work is left, so the time is that of the launch and the trip
    // to the host.
    AddTwin("OpenCL/Launch", tone, 1, 1);
    const auto exposure = std::make_shared<CExposureSetting>();
    exposure->eEffectVersion = EFFECT_VERSION_8;
    exposure->dExposure = 0.5;
    AddTwin("OpenCL/Exposure", exposure);
    AddTwin("OpenCL/WhiteBalance",
            TaskWith<CWhiteBalanceSetting>(TASK_WHITE_BALANCE, 8, 5000, 0, 6500, 0, 1));
    AddTwin("OpenCL/Saturation", TaskWith<CSaturationSetting>(TASK_SATURATION, 8, 30));
    return true;
}();
// The arguments are the radii of the blur.
BENCHMARK(BoxBlur)
    ->Name("OpenCL/BoxBlur")
    ->Arg(12)
    ->Arg(35)
    ->Arg(150)
    ->MeasureProcessCPUTime()
    ->UseManualTime()
    ->Iterations(6)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(HslCurves)
    ->Name("OpenCL/HslCurves")
    ->MeasureProcessCPUTime()
    ->UseManualTime()
    ->Iterations(20)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Preview)->Name("OpenCL/Preview")->UseManualTime()->Iterations(40)->Unit(benchmark::kMillisecond);
BENCHMARK(First)->Name("OpenCL/First")->UseRealTime()->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
