/*
 * Times Rotate, bilinear or cubic, over a whole destination picture, then compares blue and red of
 * its first pixel with InterpolatePixel.
 */
#include "pixel/interpolate.h"

#include "pixel/interpolate_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

// The last two are the cosine and sine of 7 degrees.
constexpr Turn kSevenDegrees{200.0f, 100.0f, 0.992546f, 0.121869f};

template <bool kCubic>
void Sample(benchmark::State& state) {
    const bench::Picture source;
    const bench::Picture destination(kCubic ? 6000 : 3000, kCubic ? 4000 : 2200);
    const auto to = destination.View();
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, int64_t{to.width} * to.height, [&] {
        RegionKernel<Split::Rows, INSTRUCTION_SETS(Rotate<kCubic>)>::Run(source.View(), to, kSevenDegrees);
    });
    bench::UseWorkers(0);
    uint16_t expected[3] = {};
    // The position is whole, where cubic and bilinear both return the source pixel itself, so one
    // expected value serves both. The stride counts samples: 6000 * 4.
    InterpolatePixel(source.View().first, 6000, 4000, 24000, 200, 100, expected, 0.5f);
    if (to.first[0] != expected[0] || to.first[2] != expected[2]) state.SkipWithError("wrong pixels");
}
BENCHMARK(Sample<false>)
    ->Name("Sample/bilinear")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Sample<true>)->Name("Sample/cubic")->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
