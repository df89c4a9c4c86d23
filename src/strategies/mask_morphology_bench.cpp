/*
 * Measures how long a mask of 6000 by 4000 samples takes to grow by two radii, and checks the
 * outcome at the edge of the disc.
 */
#include "strategies/mask_morphology.h"

#include "runtime/bench_support.h"

namespace pixora {
namespace {

void Morphology(benchmark::State& state) {
    constexpr int32_t kWidth = 6000, kHeight = 4000;
    const platform::Pages source(size_t{kWidth} * kHeight), destination(size_t{kWidth} * kHeight);
    const auto r = static_cast<int32_t>(state.range(0));
    source.Data<uint8_t>()[2000 * kWidth + 3000] = 200;
    bench::Measure(state, int64_t{kWidth} * kHeight, [&] {
        CMaskMorphStrategy().Morph(source.Data<uint8_t>(), destination.Data<uint8_t>(), kWidth, kHeight,
                                   kWidth, r, {});
    });
    const uint8_t* const row = destination.Data<uint8_t>() + 2000 * kWidth + 3000;
    // The disc reaches exactly r columns in its middle row, so the dot's value ends there.
    if (row[r] != 200 || row[r + 1] != 0) state.SkipWithError("wrong pixels");
}
BENCHMARK(Morphology)->Name("Morphology")->Arg(30)->Arg(150)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
