/*
 * Times the gamma-encoded histogram of a straight and a turned rectangle, each with one and with
 * eight workers.
 */
#include "effects/tone/histogram.h"

#include <numeric>

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

void Histogram(benchmark::State& state, CropRegion region) {
    const bench::Picture picture;
    HistogramDist dist{.bGammaEncode = 1};
    CHistogramSetting setting;
    setting.ReadRecord({&dist, region});
    const uint32_t pixels = region.nWidth * region.nHeight;
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, pixels,
                   [&] { CHistogram().GetHistogram(testing::BufferOf(picture.View()), setting); });
    bench::UseWorkers(0);
    // The timed call drops its result, so this check also catches a refusal, which leaves zeros.
    // The straight case must sum to 6000 * 4000 = 24000000.
    if (std::reduce(dist.nRed, dist.nRed + 256) != pixels) state.SkipWithError("wrong counts");
}

void Workers(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Histogram, straight, CropRegion{0, 0, 0, 6000, 4000})->Apply(Workers);
// The right end of the top row rises by 5499 * sin 7°, about 670 rows, so a top of 680 keeps it
// inside.
BENCHMARK_CAPTURE(Histogram, turned, CropRegion{7, 0, 680, 5500, 3300})->Apply(Workers);

}  // namespace
}  // namespace pixora
