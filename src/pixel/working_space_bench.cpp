/*
 * Times ColorTransform over a buffer of 24 million pixels for four pairs of spaces. Before the
 * clock starts, the whole buffer and a copy of one of its pixels are converted with the same
 * instruction set; a difference between the two marks the run as an error.
 */
#include "pixel/working_space.h"

#include <benchmark/benchmark.h>

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"
#include "runtime/processor_testing.h"

namespace pixora {
namespace {

// In place: each call finds the samples that the last one left, labelled anew.
void Transform(benchmark::State& state, ColorSpace from, ColorSpace to) {
    const bench::Picture picture;
    PixelBuffer buffer = testing::BufferOf(picture.View(), from);
    if (from == SRGB_SPACE) {
        for (int64_t i = 0; i < 24'000'000 * 4; ++i) buffer.pBuffer[i] &= 255;
    }
    uint16_t pixel[4];
    std::copy_n(buffer.At(4321, 1234), 4, pixel);
    PixelBuffer one = buffer.Sub({4321, 1234, 4322, 1235});
    // Points the one-pixel view at the copy, so converting it leaves the large buffer alone.
    one.pBuffer = pixel;
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    testing::UseInstructionSet(static_cast<InstructionSet>(state.range(1)));
    g_ROMMRGBColorContext.ColorTransform(one, to);
    g_ROMMRGBColorContext.ColorTransform(buffer, to);
    if (!std::equal(pixel, pixel + 4, buffer.At(4321, 1234))) state.SkipWithError("wrong pixels");
    bench::Measure(state, 24'000'000, [&] {
        // Without the old label the second call would find source and destination equal and
        // convert nothing.
        buffer.eColorSpace = from;
        g_ROMMRGBColorContext.ColorTransform(buffer, to);
    });
    testing::UseBestInstructionSet();
    bench::UseWorkers(0);
}

// Workers, then InstructionSet.
void Ways(benchmark::internal::Benchmark* benchmark) {
    // One run with 8 workers and set 3, then four with one worker and sets 3 to 0.
    benchmark->Args({8, 3})->ArgsProduct({{1}, {3, 2, 1, 0}})->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Transform, a, SRGB_SPACE, ROMMRGB_SPACE)->Name("Transform/srgb8_to_romm")->Apply(Ways);
BENCHMARK_CAPTURE(Transform, b, ROMMRGB_SPACE, SRGB_SPACE)->Name("Transform/romm_to_srgb8")->Apply(Ways);
BENCHMARK_CAPTURE(Transform, c, SRGB64_SPACE, ROMMRGB_SPACE)->Name("Transform/srgb16_to_romm")->Apply(Ways);
BENCHMARK_CAPTURE(Transform, d, ROMMRGB_SPACE, SRGB64_SPACE)->Name("Transform/romm_to_srgb16")->Apply(Ways);

}  // namespace
}  // namespace pixora
