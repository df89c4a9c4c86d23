/*
 * Times the heal of a disc of radius 300, restoring the target before each heal because the last
 * one wrote into it, and reports an error if a heal failed or the centre came out dark.
 */
#include "pixel/heal_solver.h"

#include "pixel/heal_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

void Heal(benchmark::State& state) {
    const testing::HealedSky damaged(300);
    testing::HealedSky sky = damaged;
    HRESULT hr = S_OK;
    bench::Measure(state, static_cast<int64_t>(damaged.pixels), [&] {
        sky.target = damaged.target;
        hr |= sky.Heal();
    });
    const size_t centre = sky.target.size() / 2;
    if (FAILED(hr) || sky.target[centre] < 230 * 257) state.SkipWithError("not healed");
}
BENCHMARK(Heal)->Name("Heal/radius300")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
