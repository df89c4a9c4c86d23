/*
 * Times HSL on a picture of 24 million pixels, with the whole-picture control and with the masked
 * one, on one worker and on eight. Hsl and HslMask make the setting and its effect data outside
 * the timed part, then give MeasureOnColours a callable that only maps pixels. One known pixel is
 * checked after the timing, so a fast but wrong mapping ends as an error and not as a result.
 */
#include "effects/colour/hsl.h"

#include <memory>

#include "effects/colour/hsl_mask.h"
#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

// Times apply(in, out) on a photo's worth of colours, and checks that one of them becomes `expected` (blue,
// green, red).
template <class Apply>
void MeasureOnColours(benchmark::State& state, std::array<int32_t, 3> colour, std::array<int32_t, 3> expected,
                      Apply apply) {
    const bench::Picture source, destination;
    const PixelBuffer in = testing::BufferOf(source.View()), out = testing::BufferOf(destination.View());
    // The picture is grey but for its grain. Blue fades to the right and red to the bottom.
    for (int32_t y = 0; y < in.nHeight; ++y) {
        for (int32_t x = 0; x < in.nWidth; ++x) {
            // Blue is scaled by 1.5 at the left edge and 0.5 at the right, red by 1.33 at the top
            // and 0.44 at the bottom, so the hue varies over the picture.
            in.At(x, y)[0] = in.At(x, y)[0] * (9000 - x) / 6000;
            in.At(x, y)[2] = in.At(x, y)[2] * (6000 - y) / 4500;
        }
    }
    // Set after the fade, which would change it, and read back at the same place below.
    std::ranges::copy(colour, in.At(4321, 1234));
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, [&] { apply(in, out); });
    // Comes ahead of the check, which can leave early.
    bench::UseWorkers(0);
    for (int c = 0; c < 3; ++c) {
        if (std::abs(out.At(4321, 1234)[c] - expected[c]) > 4) return state.SkipWithError("wrong pixels");
    }
}

void Hsl(benchmark::State& state, bool bAll) {
    CHSVSetting setting;
    if (bAll) {
        std::ranges::fill(setting.nHue, -30);
        std::ranges::fill(setting.nSaturation, 40);
        std::ranges::fill(setting.nLuminance, -20);
        setting.nMasterSaturation = -25;
    } else {
        // The 50 of band 1 is what moves the orange test pixel; the other sliders act on the rest
        // of the picture.
        std::ranges::copy(std::array{20, 50, -30, 40, -60, 70, 10, -10}, setting.nSaturation);
    }
    const CHSVColorControl engine;
    const auto data = std::make_unique<CHSVData>();
    engine.GenerateEffectData(setting, *data);
    MeasureOnColours(
        state, bAll ? std::array{36000, 14000, 9000} : std::array{10000, 20000, 30000},
        bAll ? std::array{26684, 16295, 5933} : std::array{6511, 18255, 30001},
        [&](const PixelBuffer& in, const PixelBuffer& out) { engine.ApplyHSVMapping(in, out, *data); });
}

// Full masks that share luminance +40 and saturation -40 among them.
void HslMask(benchmark::State& state, int32_t nMasks) {
    CHSVMaskSetting setting;
    setting.vecMaskSetting.resize(nMasks);
    for (CHSVSetting& entry : setting.vecMaskSetting) {
        // The count must divide 40: four masks get 10 each and add up to 40 again, but three would
        // get 13 and reach 39.
        std::ranges::fill(entry.nLuminance, 40 / nMasks);
        std::ranges::fill(entry.nSaturation, -40 / nMasks);
    }
    std::vector<uint16_t> samples(24'000'000, 4095);
    BufferData mask{{reinterpret_cast<uint8_t*>(samples.data())}, {6000, 4000, 12000, 16, 4095, PF_GRAY16}};
    // Every mask is a view of the same samples, all at the boundary of 4095, so each slider counts
    // in full.
    const std::vector<MaskView> masks(nMasks, mask);
    const CMaskHSVColorControl engine;
    CHSVMaskData data;
    engine.GenerateEffectData(setting, data);
    const auto apply = [&](const PixelBuffer& in, const PixelBuffer& out) {
        engine.ApplyMaskHSVMapping(in, out, masks, setting.vecMaskSetting, data);
    };
    // One pixel alone, as the tests know it, shows what the whole picture has to give.
    uint16_t pixel[] = {10000, 20000, 30000, 0};
    const PixelBuffer alone = testing::BufferOf({pixel, 1, 1, 4, 4});
    apply(alone, alone);
    // Without this, a mapping that does nothing would pass, as its own output is what the big
    // picture is compared with.
    if (pixel[0] < 15000) return state.SkipWithError("orange is no paler");
    MeasureOnColours(state, {10000, 20000, 30000}, {pixel[0], pixel[1], pixel[2]}, apply);
}

void OnWorkers(benchmark::internal::Benchmark* benchmark) {
    // The argument is the worker count that MeasureOnColours reads from range(0).
    benchmark->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Hsl, saturation, false)->Apply(OnWorkers);
BENCHMARK_CAPTURE(Hsl, all, true)->Apply(OnWorkers);
BENCHMARK_CAPTURE(HslMask, one, 1)->Apply(OnWorkers);
BENCHMARK_CAPTURE(HslMask, four, 4)->Apply(OnWorkers);

}  // namespace
}  // namespace pixora
