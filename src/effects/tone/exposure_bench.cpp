/*
 * Times the exposure engines on a large picture, without masks and with three of them, and checks
 * one pixel afterwards. Measure builds picture, mask and effect data, times AdjustExposure alone,
 * and then exposes the chosen pixel once more without masks, by the sum of the amounts that reach
 * it.
 */
#include "effects/tone/exposure.h"

#include "runtime/bench_support.h"

namespace pixora {
namespace {

constexpr int32_t kWidth = 6000, kHeight = 4000;

// Times an engine and compares a pixel with the same pixel exposed alone.
template <class Engine>
void Measure(benchmark::State& state, const std::vector<double>& amounts) {
    const bench::Picture source, destination;
    const auto look = [](const Plane<uint16_t>& plane) {
        PixelBuffer buffer;
        buffer.pBuffer = plane.first;
        buffer.nWidth = plane.width;
        buffer.nHeight = plane.height;
        buffer.nStride = static_cast<int32_t>(plane.stride);
        buffer.eColorSpace = ROMMRGB_SPACE;
        return buffer;
    };
    const PixelBuffer in = look(source.View()), out = look(destination.View());

    // Soft masks as brushes leave them.
    std::vector<uint16_t> samples(size_t{kWidth} * kHeight);
    // Each value lasts for 8 pixels and the ramp starts again after 4095, so neighbouring pixels
    // often share an amount but a row still has many different ones.
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = i / 8 % 4096;
    BufferData mask;
    mask.pBuffer = reinterpret_cast<uint8_t*>(samples.data());
    mask.nWidth = kWidth;
    mask.nHeight = kHeight;
    mask.nStride = kWidth * 2;
    mask.nChannelBoundary = 4095;
    mask.ePixelFormat = PF_GRAY16;
    // All masks look at the same samples, which therefore have to live until the last call.
    const std::vector<MaskView> masks(amounts.size(), mask);

    const Engine engine;
    typename Engine::Data data;
    CExposureSetting setting;
    setting.dExposure = 0.5;
    engine.GenerateEffectData(setting, data);
    bench::Measure(state, int64_t{kWidth} * kHeight,
                   [&] { engine.AdjustExposure(in, out, amounts, masks, data); });

    // The mask has 1239 of 4095 here. With three masks the sum is 0.5 + 0.75 * 1239 / 4095, about
    // 0.727 EV.
    const MVRECT rect{3001, 2000, 3002, 2001};
    for (const double amount : amounts)
        setting.dExposure += amount * samples[size_t{2000} * kWidth + 3001] / 4095;
    engine.GenerateEffectData(setting, data);
    uint16_t pixel[4];
    PixelBuffer alone = in.Sub(rect);
    alone.pBuffer = pixel;
    engine.AdjustExposure(in.Sub(rect), alone, {}, {}, data);
    for (int c = 0; c < 3; ++c) {
        // The two ways round differently: version 6 adds 500 + 303 - 150 + 76 = 729 thousandths
        // from the masks but gets 727 from the single sum.
        if (std::abs(out.At(3001, 2000)[c] - pixel[c]) > 100) state.SkipWithError("wrong pixels");
    }
}

template <class Engine>
void Global(benchmark::State& state) {
    Measure<Engine>(state, {});
}
BENCHMARK(Global<CMaskExposureAdjuster6>)
    ->Name("Exposure/global")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Brightening and darkening masks overlap, so their shares partly cancel out at each pixel.
template <class Engine>
void ThreeMasks(benchmark::State& state) {
    Measure<Engine>(state, {1.0, -0.5, 0.25});
}
BENCHMARK(ThreeMasks<CMaskExposureAdjuster6>)
    ->Name("Exposure/three_masks")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(ThreeMasks<CMaskExposureAdjuster8>)
    ->Name("Exposure/three_masks/version_8")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
