/*
 * Times a cut of 4000 by 4000 pixels from the middle of a larger picture at 0, 7 and 90 degrees.
 * One sample of the result is then compared with its neighbours in the source, so that a fast but
 * wrong cut shows up as an error.
 */
#include "geometry/crop_rotate.h"

#include <cmath>

#include "pixel/pixel_testing.h"
#include "pixel/plane_record.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

void CropRotate(benchmark::State& state) {
    const auto angle = static_cast<float>(state.range(0));
    // The middle of a picture in which a crop of 16 megapixels may turn as it likes
    const bench::Picture source(6000, 6000), destination(4000, 4000);
    const double radians = angle * 3.141592654 / 180, sine = std::sin(radians), cosine = std::cos(radians);
    // Puts the centre of the crop at (3000, 3000): at 90 degrees its corner is (1000, 5000). Half
    // the diagonal is 2828, less than 3000, so it fits at any angle.
    const CropRegion region{angle, static_cast<int32_t>(3000 - 2000 * (cosine + sine)),
                            static_cast<int32_t>(3000 + 2000 * (sine - cosine)), 4000, 4000};
    const PixelBuffer in = testing::BufferOf(source.View()), out = testing::BufferOf(destination.View());
    HRESULT hr = S_OK;
    bench::Measure(state, 16'000'000, [&] {
        hr = CCropRotate().CropRotate(Describe(source.View()), region, Describe(destination.View()));
    });

    // Pixel (i, 0) lies between its four neighbours.
    constexpr int32_t i = 1234;
    const uint16_t* corner =
        in.At(static_cast<int32_t>(region.nLeft + i * cosine), static_cast<int32_t>(region.nTop - i * sine));
    const uint16_t* below = corner + in.nStride;
    // The braces make std::minmax return values and not references. A bilinear sample cannot leave
    // this range.
    const auto [low, high] = std::minmax({corner[0], corner[4], below[0], below[4]});
    const uint16_t sample = out.At(i, 0)[0];
    if (hr != S_OK || sample < low || sample > high) state.SkipWithError("wrong pixels");
}
BENCHMARK(CropRotate)
    ->Name("CropRotate")
    ->Arg(0)
    ->Arg(7)
    ->Arg(90)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
