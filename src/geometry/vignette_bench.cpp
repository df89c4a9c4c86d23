/*
 * Times the vignettes on 24 million pixels, with one worker and with eight. Each benchmark checks
 * after the timing that the middle is unchanged and a corner has become darker, so a fast run with
 * wrong pixels is reported as an error.
 */
#include <cstring>

#include "geometry/post_vignette.h"
#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

constexpr PicturePart kWhole{6000, 4000, {0, 0, 6000, 4000}};

CVignetteSetting DarkCorners(int32_t nMode) {
    CVignetteSetting setting;
    setting.Look(setting) = std::tuple(-60, 50, 50, 0, nMode);
    return setting;
}

void Vignette(benchmark::State& state, int32_t nMode) {
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    const bench::Picture picture;
    const PixelBuffer pixels = testing::BufferOf(picture.View());
    // Read before the timing, because the vignette works in place and each repetition darkens the
    // corner further.
    const uint16_t middle = *pixels.At(3000, 2000), corner = *pixels.At(5999, 3999);
    const CVignetteSetting setting = DarkCorners(nMode);
    CVignetteData data;
    HRESULT hr = CVignette().GenerateEffectData(setting, data);
    bench::Measure(state, 24'000'000, [&] { hr = CVignette().ApplyVignette(pixels, kWhole, setting, data); });
    if (hr != S_OK || *pixels.At(3000, 2000) != middle || *pixels.At(5999, 3999) >= corner)
        state.SkipWithError("wrong pixels");
}

template <class Engine>
void PostVignette(benchmark::State& state) {
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    const platform::Pages first(4 * 24'000'000), second(4 * 24'000'000);
    // Values run from 100 to 100 + 119 + 6 = 225, so they fit a byte and leave the corner room to
    // darken.
    for (size_t i = 0; i < first.Size(); ++i) first.Data<uint8_t>()[i] = 100 + i % 24'000 / 200 + i % 7;
    // Writing the destination once keeps the first touch of its memory out of the timing.
    std::memset(second.Data(), 0, second.Size());
    const HostRows from = BufferData{{first.Data<uint8_t>()}, {6000, 4000, 24'000}};
    const HostRows to = BufferData{{second.Data<uint8_t>()}, {6000, 4000, 24'000}};
    HRESULT hr = S_OK;
    bench::Measure(state, 24'000'000, [&] {
        // A new shape in each repetition, so drawing the mask is timed too.
        PostVignetteShape shape;
        hr = Engine().ApplyPostVignette(from, kWhole, DarkCorners(0), to, shape);
    });
    // Byte 12000 of a row belongs to pixel 3000, the middle column.
    if (hr != S_OK || to.Row(2000)[12'000] != from.Row(2000)[12'000] || to.Row(0)[0] >= from.Row(0)[0])
        state.SkipWithError("wrong pixels");
}

void OnOneAndEightWorkers(benchmark::internal::Benchmark* entry) {
    // The argument is the number of workers, which the benchmarks read with state.range(0).
    entry->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);
}
// The last argument is the vignette mode: 1 blends, 0 moves tones.
BENCHMARK_CAPTURE(Vignette, blend, 1)->Apply(OnOneAndEightWorkers);
BENCHMARK_CAPTURE(Vignette, tone, 0)->Apply(OnOneAndEightWorkers);
BENCHMARK(PostVignette<CPostVignette>)->Name("PostVignette/version3")->Apply(OnOneAndEightWorkers);
BENCHMARK(PostVignette<CVignette6>)->Name("PostVignette/version6")->Apply(OnOneAndEightWorkers);

}  // namespace
}  // namespace pixora
