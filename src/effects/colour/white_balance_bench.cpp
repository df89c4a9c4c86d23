/*
 * Times the matrix step of one engine on a large picture with one and with eight workers, then
 * checks a planted pixel. The setting is turned into data once, outside the measured part, so only
 * the pixel work counts.
 */
#include "effects/colour/white_balance.h"

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

template <class Engine>
void Balance(benchmark::State& state) {
    const bench::Picture source, destination;
    const PixelBuffer in = testing::BufferOf(source.View());
    const PixelBuffer out = testing::BufferOf(destination.View());
    std::fill_n(in.At(4321, 1234), 3, uint16_t{20000});
    CWhiteBalanceSetting setting;
    setting.nTemperature = 6500;
    const Engine engine;
    const auto data = std::make_unique<CWhiteBalanceData>();
    engine.GenerateEffectData(setting, *data);

    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, [&] { engine.TemperatureMatrixMultiplyProPhotoRGB(in, out, *data); });
    bench::UseWorkers(0);
    // The planted grey of 20000 ends at this red when the light goes from 5000 to 6500 K. Index 2
    // is red because pixels begin with blue.
    const int32_t red = std::is_same_v<Engine, CColorTemperature> ? 26601 : 25407;
    if (std::abs(out.At(4321, 1234)[2] - red) > 2) state.SkipWithError("wrong pixels");
}
BENCHMARK(Balance<CColorTemperature4>)
    ->Name("WhiteBalance")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Balance<CColorTemperature>)
    ->Name("WhiteBalance/version3")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
