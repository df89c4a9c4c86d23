/*
 * Times the box blurs of CFastBlurStrategy on a picture of 6000 x 4000 pixels and tests one pixel
 * of each result. Each benchmark hands MeasureBlur its sample type, its samples a pixel and a
 * lambda that makes the call; MeasureBlur times that and then sums up one window by brute force.
 * The argument of a benchmark is the radius.
 */
#include "strategies/box_blur.h"

#include "runtime/bench_support.h"

namespace pixora {
namespace {

constexpr int64_t kPixels = 24'000'000;

// Times a blur and checks a pixel against its window before it posts the time.
template <class T, class Blur>
void MeasureBlur(benchmark::State& state, int32_t step, Blur blur) {
    const bench::Picture source, destination;
    // The window around (3000, 1000) is not cut at the borders, so the radius must stay at or
    // below 1000.
    const auto r = static_cast<int32_t>(state.range(0));
    const size_t stride = size_t{6000} * step;
    const T* const in = reinterpret_cast<const T*>(source.View().first);
    T* const out = reinterpret_cast<T*>(destination.View().first);
    bench::Measure(state, kPixels, [&] { blur(in, out, static_cast<int32_t>(stride), r); });

    // At radius 140 the window has 281 * 281 = 78961 pixels, whose 16-bit samples can add up to
    // more than 32 bits hold.
    uint64_t sum = 0;
    for (int32_t y = 1000 - r; y <= 1000 + r; ++y) {
        for (int32_t x = 3000 - r; x <= 3000 + r; ++x) sum += in[y * stride + x * step];
    }
    const uint64_t mean = sum / ((2 * r + 1) * (2 * r + 1));
    if (out[1000 * stride + 3000 * step] != mean) state.SkipWithError("wrong pixels");
}

void ARGB(benchmark::State& state) {
    MeasureBlur<uint16_t>(state, 4, [](auto* in, auto* out, int32_t stride, int32_t r) {
        CFastBlurStrategy().BlurARGB(in, out, 6000, 4000, stride, stride, r);
    });
}
BENCHMARK(ARGB)
    ->Name("BoxBlur/ARGB")
    ->Arg(5)
    ->Arg(60)
    ->Arg(140)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void Opaque(benchmark::State& state) {
    // The plain mean fits here only if no pixel of the tested window has alpha 0, since this blur
    // leaves such pixels out.
    MeasureBlur<uint16_t>(state, 4, [](auto* in, auto* out, int32_t stride, int32_t r) {
        CFastBlurStrategy().BlurARGB_Horizontal(in, out, 6000, 4000, stride, stride, r);
    });
}
BENCHMARK(Opaque)->Name("BoxBlur/ARGB_Horizontal")->Arg(60)->UseManualTime()->Unit(benchmark::kMillisecond);

void Luminance(benchmark::State& state) {
    MeasureBlur<uint16_t>(state, 1, [](auto* in, auto* out, int32_t stride, int32_t r) {
        CFastBlurStrategy().BlurLuminance(in, out, 6000, 4000, stride, r);
    });
}
BENCHMARK(Luminance)->Name("BoxBlur/Luminance")->Arg(60)->UseManualTime()->Unit(benchmark::kMillisecond);

void Alpha(benchmark::State& state) {
    MeasureBlur<uint8_t>(state, 1, [](auto* in, auto* out, int32_t stride, int32_t r) {
        CFastBlurStrategy().BlurAlpha(in, out, 6000, 4000, stride, r);
    });
}
BENCHMARK(Alpha)->Name("BoxBlur/Alpha")->Arg(150)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
