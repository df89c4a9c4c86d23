#include "effects/detail/sharpness.h"

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"
#include "tasks/task_testing.h"

namespace pixora {
namespace {

// All but the analysis, in three blocks as an image makes them. First argument: strength of the edge mask.
// Second one: workers, 0 for all.
void Sharpness(benchmark::State& state) {
    constexpr int32_t kBlocks = 3;
    const bench::Picture source, destination;
    const PixelBuffer in = testing::BufferOf(source.View()), out = testing::BufferOf(destination.View());
    // A grey square with a brighter pixel inside tells the result.
    constexpr uint16_t kGrey = 20000, kSpot = 21000;
    for (int32_t y = 1900; y < 2100; ++y) std::fill_n(in.At(2900, y), 4 * 200, kGrey);
    std::fill_n(in.At(3000, 2000), 4, kSpot);

    testing::TaskRig rig(SharpnessTasks());
    auto& info = rig.services.buffer.Get<SharpnessInfoData>();
    info.sharpnessInfo.nMaxEdge = 40000;
    for (int32_t i = 0; i <= SharpnessInfo::kRanges; ++i) info.sharpnessInfo.nRangeDivider[i] = 2048 * i;
    info.sharpnessInfo.dBound = 2200;

    CSharpenSetting setting;
    setting.nAmount = 50;
    setting.fRadius = 5;
    setting.nDetail = 10;
    setting.nMask = static_cast<int32_t>(state.range(0));
    bench::UseWorkers(static_cast<int32_t>(state.range(1)));
    HRESULT hr = S_OK;
    bench::Measure(state, int64_t{in.nWidth} * in.nHeight, [&] {
        for (int32_t i = 0; i < kBlocks; ++i) {
            SourceInfo block;
            block.rectInput = SplitRows(in.Rect(), i, kBlocks);
            PixelBuffer from = in.Sub(block.rectInput), to = out.Sub(block.rectInput);
            hr |= rig.Run(setting, block, from, to);
        }
    });
    bench::UseWorkers(0);
    if (hr != S_OK || out.At(3000, 2000)[1] <= kSpot || std::abs(out.At(2950, 1950)[1] - kGrey) > 30) {
        state.SkipWithError("wrong pixels");
    }
}
BENCHMARK(Sharpness)
    ->Name("Sharpness")
    ->ArgsProduct({{0, 50}, {0, 1}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
