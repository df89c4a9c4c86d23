/*
 * Times the making of a grain texture, and its stretching and adding, for 24 million pixels with 1
 * and with 8 workers. Both benchmarks check a sample as well, so a fast but wrong run is reported
 * as an error.
 */
#include "effects/detail/grain.h"

#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

const SourceInfo kSource{.picture = BufferData{{}, {6000, 4000}}};

void Texture(benchmark::State& state) {
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bool bRight = false;
    bench::Measure(state, 24'000'000, [&] {
        // New data and a new engine in each round leave no earlier texture to find. Texel 58799 is
        // the last of a 280 by 210 texture, and it has the same value in this longer one because
        // all textures start alike.
        CGrainData data;
        bRight =
            CGrain().InitGrainData(kSource, data) == S_OK && data.pTexture->Data<uint16_t>()[58'799] == 31353;
    });
    if (!bRight) state.SkipWithError("wrong texels");
}
BENCHMARK(Texture)->Name("Grain/texture")->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

void Apply(benchmark::State& state) {
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    const bench::Picture picture;
    const PixelBuffer pixels = testing::BufferOf(picture.View());
    std::vector<uint16_t> full(24'000'000, 4095);
    const BufferData mask{{reinterpret_cast<uint8_t*>(full.data())},
                          {6000, 4000, 12'000, 16, 4095, PF_GRAY16}};
    CGrainSetting setting;
    setting.dAmount = 5;
    CGrainData data;
    HRESULT hr = CGrain().InitGrainData(kSource, data);
    OwnedPixelBuffer grain;
    if (hr == S_OK) hr = CreateScratchBuffer(6000, 4000, 1, grain);
    // The rounds add grain to the same pixels again and again, so the check only asks whether this
    // sample has moved from its first value.
    const uint16_t before = *pixels.At(3000, 2000);
    bench::Measure(state, 24'000'000, [&] {
        hr = CGrain().StretchTexture(kSource, pixels.Rect(), data, grain);
        if (hr == S_OK) hr = CGrain().ApplyGrainMask(pixels, mask, grain, kSource, setting);
    });
    if (hr != S_OK || *pixels.At(3000, 2000) == before) state.SkipWithError("wrong pixels");
}
BENCHMARK(Apply)->Name("Grain/apply")->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
