/*
 * Times the mask makers and the mask overlay on a 6000 by 4000 picture. The shape benchmarks go
 * through MeasureShape and the strokes directly into Measure, which draws a mask and then finds
 * its cover in one timed step. Measure afterwards looks at the middle sample, so every shape and
 * the first dab are placed at (3000, 2000).
 */
#include <random>

#include "masks/dabs.h"
#include "masks/ellipse.h"
#include "masks/gradient.h"
#include "masks/raw_mask.h"
#include "masks/show_mask.h"
#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"
#include "tasks/mask_testing.h"

namespace pixora {
namespace {

constexpr MVRECT kPicture{0, 0, 6000, 4000};
// Has to stay the product of the sides of kPicture: 6000 * 4000.
constexpr int64_t kPixels = 24'000'000;

// Times draw(mask) and the finding of what the mask covers. Then the middle has to be full or about half.
template <class Draw>
void Measure(benchmark::State& state, int32_t nMaximum, int32_t nLeastInMiddle, Draw draw) {
    const TestMask mask(kPicture.right, kPicture.bottom, nMaximum);
    MaskCover cover;
    HRESULT hr = S_OK;
    bench::Measure(state, kPixels, [&] {
        hr = draw(mask.View());
        // The cover is only sought in a mask that was drawn, so hr keeps the first error for the
        // check below.
        if (hr == S_OK) hr = cover.Update(mask.View(), kPicture);
    });
    if (hr != S_OK || mask.At(3000, 2000) < nLeastInMiddle) state.SkipWithError("wrong mask");
}

template <class Maker, class Entry>
void MeasureShape(benchmark::State& state, const Entry& entry, int32_t nLeastInMiddle) {
    const Maker maker;
    Measure(state, maker.Format().nMaximum, nLeastInMiddle,
            [&](const BufferData& mask) { return maker.GetMask(entry, kPicture, kPicture, mask); });
}

void Gradient(benchmark::State& state) {
    // The middle lies on the centre of the fade, where about half of 4095 is due, hence 2000 as
    // the least.
    MeasureShape<CGradientAdjustment>(state, GradientInfo{0, 3000, 2000, 1500, 30}, 2000);
}

void Ellipse(benchmark::State& state) {
    MeasureShape<CEllipseAdjustment>(state, EllipseInfo{0, 3000, 2000, 2800, 1800, 50, 30}, 4095);
}

void Raw(benchmark::State& state) {
    TestMask plane(kPicture.right, kPicture.bottom, 255);
    plane.Fill({1000, 1000, 5000, 3000}, 255);
    // The entry only views the plane, which therefore has to outlive the measurement.
    const RawMaskInfo raw{.mask = plane.View(), .nFeather = static_cast<int32_t>(state.range(0))};
    MeasureShape<CRawMaskAdjustment>(state, raw, 255);
}

template <bool kColourAware>
void Strokes(benchmark::State& state) {
    const bench::Picture photo;
    const PixelBuffer picture = testing::BufferOf(photo.View());
    std::minstd_rand random(1);
    std::vector<BrushPoint> dabs;
    for (int i = 0; i < 2000; ++i) {
        // The first dab goes to the middle that Measure checks. The fixed seed gives the others
        // the same places in each run.
        const int32_t x = i ? random() % 6000 : 3000, y = i ? random() % 4000 : 2000;
        BrushPoint& dab = dabs.emplace_back(Dab{float(x), float(y), 60, 90}, 50, kColourAware);
        // Samples lie in the order blue, green, red, so index 2 is the red that comes first here.
        dab.SetCenterColor(picture.At(x, y)[2], picture.At(x, y)[1], picture.At(x, y)[0]);
    }
    Measure(state, 4095, 2000, [&](const BufferData& mask) {
        // Dabs are laid over what the mask holds. Without clearing, later rounds would start from
        // the strokes of earlier ones.
        FillMask(mask, 0);
        return DrawDabs(dabs, false, &picture, kPicture, mask);
    });
}

void ShowMask(benchmark::State& state) {
    const bench::Picture photo;
    const PixelBuffer picture = testing::BufferOf(photo.View());
    const TestMask mask(kPicture.right, kPicture.bottom, 4095, 4095);
    const auto show = [&] {
        return CMaskEffectAdjustment().ShowMask(picture, picture, mask.View(), {60000, 0, 0},
                                                MASK_TYPE_BRUSH);
    };
    const int32_t nRed = picture.At(5, 5)[2];
    // Half of the way to 60000, rounded up: a red of 1001 gives 61002 / 2 = 30501. This is checked
    // before the timing because the picture is its own output and each call moves it further.
    if (show() != S_OK || picture.At(5, 5)[2] != (nRed + 60001) / 2) state.SkipWithError("wrong pixels");
    bench::Measure(state, kPixels, show);
}

void Timed(benchmark::internal::Benchmark* one) {
    one->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK(Gradient)->Name("Mask/gradient")->Apply(Timed);
BENCHMARK(Ellipse)->Name("Mask/ellipse")->Apply(Timed);
// The argument is the feather: 0 takes the plain cut, 100 asks for a blur radius of 0.025 * 6000 =
// 150.
BENCHMARK(Raw)->Name("Mask/raw")->Arg(0)->Arg(100)->Apply(Timed);
BENCHMARK(Strokes<false>)->Name("Mask/strokes")->Apply(Timed);
BENCHMARK(Strokes<true>)->Name("Mask/strokes_colour_aware")->Apply(Timed);
BENCHMARK(ShowMask)->Name("ShowMask")->Apply(Timed);

}  // namespace
}  // namespace pixora
