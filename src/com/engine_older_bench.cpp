/*
 * Times the older calls on a live engine: a whole-picture copy, a histogram and a tone curve. Each
 * benchmark describes its memory as a host would, lets MeasureEngine time the call alone, then
 * looks at the result, because the codes that the calls return are dropped.
 */
#include <numeric>
#include <vector>

#include "com/engine_object.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

template <class Run>
void MeasureEngine(benchmark::State& state, int64_t pixels, Run run) {
    void* pEngine = nullptr;
    CPixora::CreateInstance(nullptr)->InnerQueryInterface(IID_IPixora2, &pEngine);
    IPixora2& engine = *static_cast<IPixora2*>(pEngine);
    bench::Measure(state, pixels, [&] { run(engine); });
    engine.Release();
}

BufferData Describe(const bench::Picture& picture, int32_t nColorDepth) {
    const auto plane = picture.View();
    // Four samples of nColorDepth / 8 bytes make nColorDepth / 2 bytes a pixel: 8 at 16 bits, with
    // boundary 65535, and 4 at 8 bits, with 255. The stride leaves no gap between rows.
    return {{reinterpret_cast<uint8_t*>(plane.first)},
            {plane.width, plane.height, plane.width * nColorDepth / 2, nColorDepth, (1 << nColorDepth) - 1,
             nColorDepth == 8 ? PF_BGRA32 : PF_BGRA64}};
}

void Copy(benchmark::State& state) {
    const bench::Picture source, destination;
    const BufferData input = Describe(source, 16), output = Describe(destination, 16);
    *source.View().At(4321, 3999) = 7;
    MeasureEngine(state, 24'000'000, [&](IPixora2& engine) { engine.RunAllTask(&input, &output); });
    if (*destination.View().At(4321, 3999) != 7) state.SkipWithError("wrong pixels");
}
BENCHMARK(Copy)->Name("Older/copy")->UseManualTime()->Unit(benchmark::kMillisecond);

void Histogram(benchmark::State& state) {
    const bench::Picture picture(2000, 1250);
    const BufferData input = Describe(picture, 8);
    const CropRegion all{0, 0, 0, 2000, 1250};
    HistogramDist dist;
    MeasureEngine(state, 2'500'000, [&](IPixora2& engine) { engine.GetHistogram(&input, &all, &dist); });
    // Each pixel falls into one red bin, so the 256 bins add up to 2000 x 1250.
    if (std::reduce(dist.nRed, dist.nRed + 256) != 2'500'000) state.SkipWithError("wrong counts");
}
BENCHMARK(Histogram)->Name("Older/histogram")->UseManualTime()->Unit(benchmark::kMillisecond);

void Curve(benchmark::State& state) {
    const ChannelSetting curve{.nHighlights = 20,
                               .nLights = 20,
                               .nDarks = 20,
                               .nShadows = 20,
                               .nPointCount = 3,
                               .fPointX = {0, 0.5f, 1},
                               .fPointY = {0, 0.6f, 1}};
    std::vector<int32_t> table(65536);
    ToneMappingInfo mapping{table.data()};
    MeasureEngine(state, 65536, [&](IPixora2& engine) { engine.GetToneCurveInfo(&curve, &mapping); });
    // The middle point alone asks for 0.6 x 65535 = 39321 here; the four settings of 20 must not
    // pull it lower.
    if (table[32768] < 39321) state.SkipWithError("wrong curve");
}
BENCHMARK(Curve)->Name("Older/curve")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
