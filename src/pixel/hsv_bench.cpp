/*
 * Times 16-bit colours on their way to HSV and back, for the row functions under each instruction
 * set and for the single-colour functions. One run of 256 random pixels is converted again and
 * again, so that the arithmetic counts and not the memory. The single-colour result, made first,
 * is what the others must equal.
 */
#include "pixel/hsv.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <vector>

#include "runtime/processor_testing.h"

namespace pixora {
namespace {

constexpr int32_t kPixels = 256, kStrips = 4096;

// A megapixel there and back on one thread. By InstructionSet; 4: the single-colour forms.
void ThereAndBack(benchmark::State& state) {
    std::vector<uint16_t> pixels(kPixels * 4), result(kPixels * 4);
    std::generate(pixels.begin(), pixels.end(), std::minstd_rand());
    // H starts at 0 because RGB16ToHSV leaves the hue of grey as it was.
    int32_t H[kPixels] = {}, S[kPixels], V[kPixels];
    const auto single = [&] {
        for (int32_t i = 0; i < kPixels; ++i) {
            const uint16_t* in = &pixels[4 * i];
            uint16_t* out = &result[4 * i];
            RGB16ToHSV(in[2], in[1], in[0], H[i], S[i], V[i]);
            HSVToRGB16(H[i], S[i], V[i], out[2], out[1], out[0]);
        }
    };
    const auto rows = [&] {
        RGB16ToHSVRow(pixels.data(), H, S, V, kPixels);
        HSVToRGB16Row(H, S, V, result.data(), kPixels);
    };
    single();
    const auto expected = result;
    testing::UseInstructionSet(static_cast<InstructionSet>(state.range(0)));
    for (auto _ : state) {
        for (int32_t strip = 0; strip < kStrips; ++strip) {
            state.range(0) == 4 ? single() : rows();
            benchmark::ClobberMemory();
        }
    }
    // The choice of instruction set outlasts this function, so it is put back for the benchmarks
    // that follow.
    testing::UseBestInstructionSet();
    if (result != expected) state.SkipWithError("wrong pixels");
    state.counters["MP/s"] =
        benchmark::Counter(kPixels * kStrips / 1e6, benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(ThereAndBack)->Name("Hsv/rows")->DenseRange(0, 4)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
