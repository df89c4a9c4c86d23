/*
 * Times the lens correction of a 24 megapixel picture with several lenses, the search for the
 * crop, and the mapping of single points. Each benchmark also checks one result for plausibility
 * and reports an error if it is off. The benchmarks are registered by code that runs while the
 * program starts, so that one function can serve many lenses.
 */
#include "geometry/lens_correction.h"

#include "geometry/lens_model.h"
#include "geometry/lens_testing.h"
#include "pixel/interpolate.h"
#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

using namespace testing;

void Correct(benchmark::State& state, const CLensCorrectSetting& setting) {
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    const bench::Picture source, destination;
    const PixelBuffer in = BufferOf(source.View()), out = BufferOf(destination.View());
    HRESULT hr = S_OK;
    bench::Measure(state, 24'000'000, [&] {
        hr = CLensCorrect().ApplyLensCorrect(in, out, setting, 6000, 4000, in.Rect(), out.Rect());
    });

    const LensModel lens(setting, 6000, 4000);
    // Recomputes one output pixel on its own: find its place in the source, interpolate there,
    // then apply the gain for that distance from the centre.
    const LensPoint<> p = lens.Map(LENS_TO_SOURCE, 4000, 3000);
    uint16_t pixel[3] = {};
    InterpolatePixel(in.pBuffer, 6000, 4000, in.nStride, p.x, p.y, pixel, 0.5f);
    // A lens that does not change the brightness has no gain curve, which counts as 1.
    const double gain = lens.Gain() ? lens.Gain()->At(lens.FromCentre(p.x, p.y).Radius()) : 1;
    // Compares green, because red and blue may be read from slightly different places. The margin
    // of 3 allows for rounding.
    if (hr != S_OK || std::abs(pixel[1] * gain - out.At(4000, 3000)[1]) > 3)
        state.SkipWithError("wrong pixels");
}

void Crop(benchmark::State& state) {
    CropRect crop;
    for (auto _ : state) crop = LensGeometry(LensWithAllStages(), 6000, 4000).GetCropRegion();
    if (crop.width < 3000 || crop.width >= 6000) state.SkipWithError("wrong crop");
}

void Points(benchmark::State& state, int32_t count) {
    WarpPoint point;
    for (auto _ : state) {
        // Building the geometry is part of the measured time. With one point it weighs fully, with
        // 20,000 it is shared among them.
        const LensGeometry lens(LensWithAllStages(), 6000, 4000);
        // Counts down so that the last point is the one for i = 0, which started at (1000, 1000).
        // The check below maps it back and expects column 1000 again.
        for (int32_t i = count - 1; i >= 0; --i) {
            point = {1000 + i % 4000, 1000 + i / 10, 40};
            lens.MapPoint(LENS_TO_DESTINATION, point);
            benchmark::DoNotOptimize(point);
        }
    }
    const LensPoint<> back =
        LensGeometry(LensWithAllStages(), 6000, 4000).Map(LENS_TO_SOURCE, point.nX, point.nY);
    if (std::abs(back.x - 1000) > 1) state.SkipWithError("wrong point");
}

// The value is of no interest; initialising it runs the registration before main.
const bool registered = [] {
    const std::pair<const char*, CLensCorrectSetting> kLenses[] = {
        {"Lens/profile", ProfiledLens()},
        {"Lens/all", WithDarkCorners(LensWithAllStages())},
        {"Lens/fringes", WithDarkCorners(LensWithAllStages(50, -50))},
        {"Lens/photo", PhotoLens()},
        {"Lens/gain", WithDarkCorners()}};
    for (const auto& [name, lens] : kLenses) {
        // The arguments are numbers of workers, which Correct reads from state.range(0).
        benchmark::RegisterBenchmark(name, Correct, lens)
            ->Arg(1)
            ->Arg(8)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond);
    }
    benchmark::RegisterBenchmark("Lens/crop", Crop)->Unit(benchmark::kMillisecond);
    benchmark::RegisterBenchmark("Lens/point", Points, 1)->Unit(benchmark::kMillisecond);
    benchmark::RegisterBenchmark("Lens/dabs", Points, 20'000)->Unit(benchmark::kMillisecond);
    return true;
}();

}  // namespace
}  // namespace pixora
