/*
 * Times the light engines, clarity, the histogram analysis and the drawing of curves. Scene holds
 * the 6000 x 4000 pictures, the settings and the light info, all prepared outside the timed part.
 * After timing, each benchmark checks a sign of real work and reports an error if it is missing,
 * since the results of the calls themselves are not looked at.
 */
#include "effects/light/light.h"

#include <ranges>

#include "effects/light/clarity.h"
#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

using testing::BufferOf;

struct Scene {
    explicit Scene(EffectVersion version) {
        setting.nRecovery = setting.nFillLight = 50;
        infoSetting.eEffectVersion = version;
        // Version 3 works from levels alone; the later engines also need the distribution and the
        // valleys.
        version == EFFECT_VERSION_3 ? CLightInfo().GetLightInfo(in, info)
                                    : CLightInfo().FindValley(in, infoSetting, info);
    }

    // Looks at the first channel of the last row. One changed pixel among the 6000 is enough to
    // pass, so this catches a run that did nothing, not one that is slightly off.
    void ExpectEdited(benchmark::State& state) const {
        const uint16_t *before = in.Row(3999), *after = out.Row(3999);
        const auto isSame = [&](int32_t x) { return after[4 * x] == before[4 * x]; };
        if (std::ranges::all_of(std::views::iota(0, 6000), isSame)) state.SkipWithError("wrong pixels");
    }

    const bench::Picture source, destination;
    // These refer to the two pictures above and have to stay declared after them.
    const PixelBuffer in = BufferOf(source.View()), out = BufferOf(destination.View());
    CLightDetailSetting setting;
    CLightInfoSetting infoSetting;
    LightInfoResult info;
    const platform::PageKeeper keeper;
};

void Filter(benchmark::State& state) {
    const Scene scene(EFFECT_VERSION_8);
    const CLightDetailControl8 engine;
    CLightDetailData6 data;
    engine.GenerateEffectData(scene.setting, scene.info, data);
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000,
                   [&] { engine.SetLDFEffect(scene.in, scene.out, FilterPlace::Whole(6000, 4000), data); });
    // Reset after timing, so the worker count of this run does not carry over to the next
    // benchmark.
    bench::UseWorkers(0);
    scene.ExpectEdited(state);
}
BENCHMARK(Filter)->Name("Light/8")->Arg(1)->Arg(8)->Iterations(5)->UseManualTime()->Unit(
    benchmark::kMillisecond);

template <class Engine, EffectVersion kVersion>
void ThroughMask(benchmark::State& state) {
    const Scene scene(kVersion);
    const Engine engine;
    CLightDetailData data;
    engine.GenerateEffectData(scene.setting, scene.info, data);
    OwnedPixelBuffer mask;
    CreateScratchBuffer(6000, 4000, 1, mask);
    const auto makeMask = [&] {
        engine.GetLumiGradientMask(scene.in, engine.GetMaskRadii(scene.setting, 6000, 4000),
                                   scene.info.fMinGradient, mask);
    };
    // Made once before timing, so that the cached runs have a mask to read.
    makeMask();
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, [&] {
        // With the second argument at 0 the mask is part of the measured time, with 1 just the
        // mapping is.
        if (!state.range(1)) makeMask();
        engine.SetLighting(scene.in, scene.out, mask, data);
    });
    bench::UseWorkers(0);
    scene.ExpectEdited(state);
}

void Clarity(benchmark::State& state) {
    // Clarity uses nothing of the scene but its two buffers, so the version makes no difference to
    // what is timed.
    const Scene scene(EFFECT_VERSION_3);
    const bench::Picture blurred;
    const PixelBuffer blur = BufferOf(blurred.View());
    const CClarityAdjuster engine;
    engine.GetBlur(scene.in, 6000, 4000, blur);
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, [&] {
        if (!state.range(1)) engine.GetBlur(scene.in, 6000, 4000, blur);
        engine.SetClarity(scene.in, scene.out, blur, 50);
    });
    bench::UseWorkers(0);
    scene.ExpectEdited(state);
}

void WorkersAndCache(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgNames({"", "cached"})
        ->ArgsProduct({{1, 8}, {0, 1}})
        ->Iterations(5)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
}
BENCHMARK(ThroughMask<CLightDetailControl, EFFECT_VERSION_3>)->Name("Light/3")->Apply(WorkersAndCache);
BENCHMARK(ThroughMask<CLightDetailControl4, EFFECT_VERSION_4>)->Name("Light/4")->Apply(WorkersAndCache);
BENCHMARK(Clarity)->Name("Clarity")->Apply(WorkersAndCache);

void Info(benchmark::State& state) {
    // Not const like the other scenes, because the timed call writes into its info.
    Scene scene(EFFECT_VERSION_8);
    const PixelBuffer small = scene.in.Sub({0, 0, 1500, 1000});
    bench::Measure(state, 1'500'000, [&] { CLightInfo().FindValley(small, scene.infoSetting, scene.info); });
    // The distribution is cumulative, so its last entry has to equal the 1500 * 1000 pixels
    // counted.
    if (scene.info.pnLumiDistribution.back() != 1'500'000) state.SkipWithError("wrong counts");
}
BENCHMARK(Info)->Name("LightInfo")->UseManualTime()->Unit(benchmark::kMillisecond);

void Curves(benchmark::State& state) {
    const Scene scene(EFFECT_VERSION_8);
    CLightDetailData6 data;
    bench::Measure(state, 65536,
                   [&] { CLightDetailControl8().GenerateEffectData(scene.setting, scene.info, data); });
    // A fill light of 50 has to raise the dark level 2000. The test for empty comes first, as it
    // guards the index.
    if (data.Curves().empty() || data.Curves()[2000].FillLight() <= 2000) state.SkipWithError("wrong curves");
}
BENCHMARK(Curves)->Name("LightInfo/curves")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
