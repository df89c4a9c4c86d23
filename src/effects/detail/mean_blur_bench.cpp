/*
 * Times the masked blur at two amounts and the blend alone, each with 8 workers and with 1. Each
 * benchmark first runs its work once and looks at the pixels, so that a wrong result is reported
 * instead of timed.
 */
#include "effects/detail/mean_blur.h"

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"
#include "tasks/mask_testing.h"

namespace pixora {
namespace {

void MeanBlur(benchmark::State& state) {
    bench::UseWorkers(state.range(1));
    const bench::Picture picture;
    const PixelBuffer block = testing::BufferOf(picture.View());
    const TestMask full(block.nWidth, block.nHeight, 4096, 4096);
    const MaskView mask = full.View();
    const BlurMaskSetting setting{.dAmount = static_cast<double>(state.range(0))};
    const auto blur = [&] {
        return CBlurControl::BlurUnderMasks(block, block.Rect(), block.nWidth, block.nHeight, {&setting, 1},
                                            {&mask, 1});
    };
    // The blur works in place, so this run already smooths the picture, and each timed run blurs
    // the result of the one before.
    if (FAILED(blur()) || std::abs(*block.At(3000, 2000) - *block.At(3001, 2000)) > 20)
        return state.SkipWithError("the grain is still there");
    bench::Measure(state, 24'000'000, blur);
}
BENCHMARK(MeanBlur)->ArgsProduct({{10, 100}, {8, 1}})->UseManualTime()->Unit(benchmark::kMillisecond);

void BlurBlend(benchmark::State& state) {
    bench::UseWorkers(state.range(0));
    const bench::Picture picture, blurred;
    const PixelBuffer block = testing::BufferOf(picture.View()), blur = testing::BufferOf(blurred.View());
    // A mask value of 2048 out of 4096 weighs one half: 0 and 101 give 50.5, which must round to
    // 51 below.
    const TestMask half(block.nWidth, block.nHeight, 4096, 2048);
    *block.pBuffer = 0;
    *blur.pBuffer = 101;
    const auto blend = [&] { return CBlurControl::ApplyBlur(block, blur, half.View()); };
    if (FAILED(blend()) || *block.pBuffer != 51) return state.SkipWithError("not the mean");
    bench::Measure(state, 24'000'000, blend);
}
BENCHMARK(BlurBlend)->Arg(8)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
