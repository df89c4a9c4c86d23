/*
 * Measures how long it takes to lay a table onto a picture, to map with a gradient, and to invert
 * a table. Each benchmark prepares its inputs before the timed part and checks a pixel or an entry
 * after it, so a fast but wrong result is reported as an error.
 */
#include "strategies/adjuster.h"

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"
#include "strategies/mapping_detail.h"

namespace pixora {
namespace {

using testing::BufferOf;

constexpr int32_t kWidth = 6000, kHeight = 4000;
constexpr int64_t kPixels = int64_t{kWidth} * kHeight;

// Brightens the mid-tones without clipping.
void Brighten(CBasicAdjuster& adjuster) {
    adjuster.SetCurvePoints({0, 30000, 65535}, {0, 36000, 65535});
}

// The largest sample of a pixel goes through the table in all forms.
template <auto kApply>
void Apply(benchmark::State& state) {
    CBasicAdjuster adjuster(CUBICSPLINE_STRATEGY);
    Brighten(adjuster);
    RuleTable table;
    adjuster.GetRuleTable(table);
    const bench::Picture source, destination;
    const PixelBuffer in = BufferOf(source.View()), out = BufferOf(destination.View());
    bench::Measure(state, kPixels, [&] { kApply(table, in, out); });
    const uint16_t* const first = source.View().At(1234, 2345);
    // The offset, 0 to 2, picks the same channel in source and destination; of equal samples the
    // first one is taken.
    const int64_t largest = std::max_element(first, first + 3) - first;
    if (destination.View().At(1234, 2345)[largest] != table.entry[first[largest]]) {
        state.SkipWithError("wrong pixels");
    }
}

BENCHMARK(Apply<&CRGBMappingStrategy::ApplyMapping>)
    ->Name("Adjuster/Apply")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Apply<&CRGBMappingStrategy::ApplyMappingAvoidHueShiftEX>)
    ->Name("Adjuster/AvoidHueShiftEX")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void Gradient(benchmark::State& state) {
    RuleTable identity;
    // The adjuster may be a temporary, because GetRuleTable copies the entries.
    CBasicAdjuster().GetRuleTable(identity);
    const auto saturation = std::make_unique<SaturationTables>();
    const bench::Picture source, destination;
    const platform::Pages flat(kPixels * sizeof(uint16_t));
    const PixelBuffer in = BufferOf(source.View()), out = BufferOf(destination.View());
    const PixelBuffer gradient = BufferOf({flat.Data<uint16_t>(), kWidth, kHeight, size_t{kWidth}, 1});
    bench::Measure(state, kPixels, [&] {
        CRGBDetailMappingStrategy::DoMappingWeightAndSaturationEx(identity, *saturation, in, out, gradient,
                                                                  1);
    });
    // Without a gradient the identity keeps all but the rounding of the logarithm table.
    const uint16_t *const before = source.View().At(1234, 2345), *const after = out.View().At(1234, 2345);
    for (int c = 0; c < 3; ++c) {
        // The tolerance grows with the sample: 30000 may be off by 31, while 0 may be off by 1.
        if (std::abs(before[c] - after[c]) > 0.001 * before[c] + 1) state.SkipWithError("wrong pixels");
    }
}
BENCHMARK(Gradient)->Name("Adjuster/Gradient")->UseManualTime()->Unit(benchmark::kMillisecond);

void Inverse(benchmark::State& state) {
    CBasicAdjuster adjuster(CUBICSPLINE_STRATEGY);
    Brighten(adjuster);
    const auto table = adjuster.Table();
    const std::vector<uint32_t> brighter(table.begin(), table.end());
    for (auto _ : state) {
        // The inversion replaces the table in place, so each round has to restore the brightened
        // one, or every second round would invert an inverse. The copy is part of the measured
        // time.
        adjuster.SetMappingTable(brighter.data(), 65535);
        adjuster.GetTransposeTable();
    }
    const uint32_t inverse = adjuster.Table()[36000];
    // The entry found must be the step that crosses 36000. If it were 65535, the mark for no step,
    // the first comparison would already fail, because the curve ends at 65535, and nothing would
    // be read beyond the table.
    if (brighter[inverse] > 36000 || brighter[inverse + 1] <= 36000) state.SkipWithError("wrong table");
}
BENCHMARK(Inverse)->Name("Adjuster/Inverse")->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
