/*
 * Times the two halves of the tone effect for the engines of versions 3 and 8: building the curve
 * from the sliders, and applying a finished curve to a picture. Both start from the same slider
 * positions, so the engines can be compared. After the timed part each benchmark checks one result
 * and reports an error if it is wrong, so a fast but broken run does not count.
 */
#include "effects/tone/tone.h"

#include "runtime/bench_support.h"

namespace pixora {
namespace {

CToneSetting Sliders() {
    CToneSetting setting;
    setting.nWhitePoint = 20;
    setting.nBlackPoint = -10;
    setting.nBrightness = 15;
    setting.nContrast = 25;
    return setting;
}

template <class Engine>
void ToneCurve(benchmark::State& state) {
    const Engine engine;
    CToneData data;
    for (auto _ : state) engine.GenerateEffectData(Sliders(), data);
    // An untouched curve would hold 40000 here, so this also catches sliders that had no effect.
    if (data.curve.entry[40000] < 49000) state.SkipWithError("wrong curve");
}
BENCHMARK(ToneCurve<CToneControl>)->Name("Tone/curve3")->Unit(benchmark::kMillisecond);
BENCHMARK(ToneCurve<CToneControl8>)->Name("Tone/curve8")->Unit(benchmark::kMillisecond);

// On as many workers as the argument says; "copies" compares with RegionKernel/Copy.
template <class Engine>
void Tone(benchmark::State& state) {
    const Engine engine;
    CToneData data;
    engine.GenerateEffectData(Sliders(), data);
    const bench::Picture source, destination;
    const auto buffer = [](const bench::Picture& picture) {
        const Plane<uint16_t> view = picture.View();
        PixelBuffer result{.pBuffer = view.first, .nWidth = view.width, .nHeight = view.height};
        result.nStride = static_cast<int32_t>(view.stride);
        result.eColorSpace = ROMMRGB_SPACE;
        return result;
    };
    const PixelBuffer in = buffer(source), out = buffer(destination);
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, [&] { engine.SetTone(in, out, data); });
    bench::UseWorkers(0);

    const uint16_t* pixel = in.At(3000, 1000);
    // Only the largest channel is compared: it has to be exactly the curve's entry for the largest
    // input channel.
    const uint16_t brightest = std::max({pixel[0], pixel[1], pixel[2]});
    const uint16_t* result = out.At(3000, 1000);
    if (std::max({result[0], result[1], result[2]}) != data.curve.entry[brightest]) {
        state.SkipWithError("wrong pixels");
    }
}
BENCHMARK(Tone<CToneControl>)
    ->Name("Tone/version3")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Tone<CToneControl8>)
    ->Name("Tone/version8")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
