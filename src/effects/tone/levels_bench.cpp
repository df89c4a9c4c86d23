/*
 * Times the mapping of a picture through three channel curves; the curves are drawn beforehand and
 * stay out of the measure.
 */
#include "effects/tone/levels.h"

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

void Levels(benchmark::State& state) {
    CToneLevelSetting setting;
    setting.nCount = 3;
    for (int32_t i = 0; i < 3; ++i) setting.channels[i] = {{0, 128, 255}, {0, 110 + 10 * i, 255}};
    const CToneLevelControl levels;
    const auto data = std::make_unique<CToneLevelData>();
    levels.GenerateEffectData(setting, *data);

    const bench::Picture source, destination;
    const PixelBuffer in = testing::BufferOf(source.View()), out = testing::BufferOf(destination.View());
    // 18953 is level 128 on the linear 16-bit scale, and index 2 goes through channels[0], whose
    // curve sends 128 to 110, the value expected below.
    in.At(1234, 2345)[2] = 18953;
    bench::Measure(state, 24'000'000, [&] { levels.ApplyToneMapping(in, out, *data); });
    const long red = std::lround(65535 * std::pow(110 / 255.0, 1.8));
    if (out.At(1234, 2345)[2] != red) state.SkipWithError("wrong pixels");
}
BENCHMARK(Levels)->Name("Levels")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
