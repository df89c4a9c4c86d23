// What a photographer waits for after moving the slider: from the push to the picture.
#include "example.h"
#include "platform/clock.h"
#include "runtime/bench_support.h"

namespace pixora::host {
namespace {

void MoveAmount(benchmark::State& state, int longerSide, ROI region) {
    Picture picture = LoadSample(kLandscape, longerSide);
    AddGrain(picture);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    Photo photo(*engine, 1, picture);
    Editor editor(photo, 1, picture);
    if (region.width == 0) region = editor.Frame();
    Picture result{.width = region.width, .height = region.height};
    result.Allocate();
    const auto render = [&](int32_t nAmount) {
        editor.task.noiseSetting = {.nLAmount = nAmount, .nCAmount = nAmount};
        editor.Push(TASK_NOISE);
        editor.Start();
        Check(editor.Run(OutputInto(result), region));
    };
    render(0);
    const Picture plain = result;
    double best = 1e9;
    int32_t round = 0;
    for (auto _ : state) {
        const double start = platform::Seconds();
        render(20 + round++ % 10);
        best = std::min(best, platform::Seconds() - start);
    }
    if (result.pixels == plain.pixels) state.SkipWithError("nothing was removed");
    state.counters["best_ms"] = best * 1e3;
}
BENCHMARK_CAPTURE(MoveAmount, preview, 1936, {})
    ->Name("Denoise/preview")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MoveAmount, region, 6000, {3000, 2000, 256, 256})
    ->Name("Denoise/region")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
