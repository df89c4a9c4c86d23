// What a photographer waits for after a click on an automatic tool, on 24 megapixels.
#include "example.h"
#include "runtime/bench_support.h"

namespace pixora::host {
namespace {

using Detection = HRESULT (IPixora2::*)(int32_t, int32_t, TrTaskInfo*);

// found(record) tells an answer from none.
void Detect(benchmark::State& state, Detection detect, TaskID before, bool (*found)(const TrTaskInfo&)) {
    // Static, so the first benchmark to run loads the sample and the others share it.
    static const Picture picture = LoadSample(kLandscape, 6000);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    Photo photo(*engine, 1, picture);
    Editor editor(photo, 1, picture);
    TrTaskInfo& task = editor.task;
    task.whiteBalanceSetting.nTemperature = 4500;
    task.cropRotateSetting = {{0, 1000, 500, 4000, 3000}};
    task.spotSetting = {.nDstX = 3000, .nDstY = 2000, .nRadius = 50};
    // The edit goes in first, so that the detection has to answer for an edited picture; with
    // TASK_NONE it gets the picture as loaded.
    if (before != TASK_NONE) editor.Push(before);
    const size_t pagesBefore = platform::PagesInUse();
    platform::ResetPeakPages();
    // This untimed call comes right after the peak is reset, so the counter covers one detection,
    // and pagesBefore takes out what was held already.
    editor.Call(detect, &task);
    state.counters["peak bytes a pixel"] = double(platform::PeakPages() - pagesBefore) / 24e6;
    bench::Measure(state, 24'000'000, [&] { editor.Call(detect, &task); });
    if (!found(task)) state.SkipWithError("nothing was found");
}

bool HasTone(const TrTaskInfo& task) {
    return task.toneSetting.dExposure > 0;
}
bool HasSaturation(const TrTaskInfo& task) {
    return task.saturationSetting.nSaturation > 0;
}
// Detect() fills in a temperature itself, so a temperature would prove nothing. It sets no tint,
// so a negative one is the detection's own.
bool HasLight(const TrTaskInfo& task) {
    return task.whiteBalanceSetting.nTint < 0;
}
bool HasSource(const TrTaskInfo& task) {
    return task.spotSetting.nSrcX > 0;
}

// Manual time makes the benchmark report the time handed to it and not the clock around its loop,
// here for ten iterations.
void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Detect, tone, &IPixora2::Detect_AutoTone, TASK_WHITE_BALANCE, HasTone)
    ->Apply(InMilliseconds);
BENCHMARK_CAPTURE(Detect, saturation, &IPixora2::Detect_AutoSaturation, TASK_NONE, HasSaturation)
    ->Apply(InMilliseconds);
BENCHMARK_CAPTURE(Detect, white_balance, &IPixora2::Detect_AutoWB, TASK_NONE, HasLight)
    ->Apply(InMilliseconds);
BENCHMARK_CAPTURE(Detect, settings, &IPixora2::Detect_AutoSettings, TASK_NONE, HasTone)
    ->Apply(InMilliseconds);
BENCHMARK_CAPTURE(Detect, spot, &IPixora2::Detect_CloneHeal, TASK_NONE, HasSource)->Apply(InMilliseconds);
BENCHMARK_CAPTURE(Detect, spot_cropped, &IPixora2::Detect_CloneHeal, TASK_CROP_ROTATE, HasSource)
    ->Apply(InMilliseconds);

}  // namespace
}  // namespace pixora::host
