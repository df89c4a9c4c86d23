/*
 * Times the saturation of a whole picture for each pairing of one or eight workers with a rise or
 * fall of 50 percent. Source and destination are separate pictures, so repeated runs start from
 * the same colours. One known pixel is checked after the timing.
 */
#include "effects/light/saturation.h"

#include <array>

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

void Saturation(benchmark::State& state) {
    const bench::Picture source, destination;
    const PixelBuffer in = testing::BufferOf(source.View());
    const PixelBuffer out = testing::BufferOf(destination.View());
    std::ranges::copy(std::array{10000, 20000, 30000}, in.At(4321, 1234));
    const CSaturationControl engine;
    CSaturationSetting setting;
    setting.nSaturation = static_cast<int32_t>(state.range(1));

    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, [&] { engine.SetSaturationEffect(in, out, setting); });
    bench::UseWorkers(0);
    // The red that the planted 30000 turns into at 50 and at -50 percent.
    const int32_t red = setting.nSaturation > 0 ? 33793 : 26557;
    if (std::abs(out.At(4321, 1234)[2] - red) > 2) state.SkipWithError("wrong pixels");
}
// Workers and percent.
BENCHMARK(Saturation)
    ->Name("Saturation")
    ->ArgsProduct({{1, 8}, {50, -50}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
