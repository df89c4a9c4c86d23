/*
 * Times the floating-point blur on a plane of 24 million samples, for two radii and for two worker
 * settings, and checks one output pixel after the timing.
 */
#include "strategies/gaussian_blur.h"

#include <cstdlib>

#include "runtime/bench_support.h"

namespace pixora {
namespace {

// First argument: radius. Second one: workers, 0 for all.
void Gaussian(benchmark::State& state) {
    constexpr int32_t kWidth = 6000, kHeight = 4000, kGrey = 12345;
    const bench::Picture picture(kWidth, kHeight / 2);
    uint16_t* const in = picture.View().first;
    // Input and output share one buffer, the output right behind the input. The picture is half as
    // high, so it has to supply four samples a pixel for both planes to fit.
    uint16_t* const out = in + size_t{kWidth} * kHeight;
    const auto r = static_cast<int32_t>(state.range(0));
    // A flat patch around one pixel tells its result.
    for (int32_t y = 2000 - r; y <= 2000 + r; ++y) std::fill_n(in + y * kWidth + 3000 - r, 2 * r + 1, kGrey);

    CGaussianBlurIppStrategy blur;
    const GaussianBlurParam param{1, static_cast<float>(r)};
    blur.SetParam(&param);
    bench::UseWorkers(static_cast<int32_t>(state.range(1)));
    bench::Measure(state, int64_t{kWidth} * kHeight,
                   [&] { blur.BlurLuminance(in, out, kWidth, kHeight, kWidth, r); });
    bench::UseWorkers(0);
    if (out[2000 * kWidth + 3000] != kGrey) state.SkipWithError("wrong pixels");
}
BENCHMARK(Gaussian)
    ->Name("Gaussian")
    ->ArgsProduct({{15, 75}, {0, 1}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
