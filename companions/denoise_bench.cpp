/*
 * Times the denoise object on a large picture: the removal of noise with 8 workers and with 1, and
 * the measuring of noise with 8. Each benchmark also checks that the work had an effect, so that a
 * fast time can't come from doing nothing.
 */
#include <numeric>

#include "denoise_testing.h"
#include "runtime/bench_support.h"

namespace pixora::testing {
namespace {

// The sum of the steps of luminance between neighbours in one row.
int64_t Roughness(Plane<const uint16_t> picture) {
    // Adds up three samples and leaves out the fourth, which is no colour. The picture needs more
    // than 2000 rows.
    const auto luminance = [&](int32_t x) {
        return std::accumulate(picture.At(x, 2000), picture.At(x, 2000) + 3, 0);
    };
    int64_t sum = 0;
    for (int32_t x = 1; x < picture.width; ++x) sum += std::abs(luminance(x) - luminance(x - 1));
    return sum;
}

void Denoise(benchmark::State& state, DenoiseValues values) {
    bench::UseWorkers(state.range(0));
    const bench::Picture source, result;
    const DenoiseImage in = RecordOf(source.View()), out = RecordOf(result.View());
    const auto pDenoise = MakeDenoiser(values);
    pDenoise->SetImage(&in);
    pDenoise->GetImage(&out);
    // Checked on a first run outside the timing: the steps must have shrunk by at least a tenth.
    if (Roughness(result.View()) > 0.9 * Roughness(source.View())) return state.SkipWithError("still noisy");
    bench::Measure(state, 24'000'000, [&] { pDenoise->GetImage(&out); });
}
BENCHMARK_CAPTURE(Denoise, both, {30, 0, 0, 30, 0})
    ->Arg(8)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Denoise, luminance, {30})->Arg(8)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

void MeasureNoise(benchmark::State& state) {
    bench::UseWorkers(8);
    const bench::Picture source;
    const DenoiseImage in = RecordOf(source.View());
    const auto pDenoise = MakeDenoiser();
    DenoiseValues values;
    for (auto _ : state) pDenoise->GetAutoValues(&in, &values);
    // The values are those of the last round.
    if (values.nLAmount == 0) state.SkipWithError("no noise found");
}
BENCHMARK(MeasureNoise)->Name("Denoise/auto")->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::testing
