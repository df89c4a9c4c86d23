// What a photographer waits for after moving the slider: from the push to the picture.
#include "example.h"
#include "runtime/bench_support.h"

namespace pixora::host {
namespace {

// A region of width 0 stands for the whole frame. The picture without noise removal is rendered
// first and kept, to be compared with the last measured one.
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
        editor.RenderInto(result, region);
    };
    render(0);
    const Picture plain = result;
    int32_t round = 0;
    // The amount runs from 20 to 29 and starts again, so no two renders in a row have the same
    // setting.
    bench::Measure(state, int64_t{region.width} * region.height, [&] { render(20 + round++ % 10); });
    // A speed means nothing if the noise tasks left the picture as it was, so equal pixels turn
    // the run into an error.
    if (result.pixels == plain.pixels) state.SkipWithError("nothing was removed");
}
BENCHMARK_CAPTURE(MoveAmount, preview, 1936, {})
    ->Name("Denoise/preview")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MoveAmount, region, 6000, {3000, 2000, 256, 256})
    ->Name("Denoise/region")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
