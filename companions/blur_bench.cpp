// The two objects alone, on 24 megapixels.
#include <vector>

#include "pixora/companions/blur.h"
#include "pixora/companions/hdr.h"
#include "roles_testing.h"
#include "runtime/bench_support.h"

namespace pixora::testing {
namespace {

// Times the blur and HDR objects on a picture of 6000 x 4000 pixels, with 8 workers and with 1.
// Each benchmark wraps one full use of an object, preparation included, in a lambda. The blur ones
// reach MeasureInPlace through MeasureBlur, and Hdr calls it directly. The work runs once to show
// that it succeeds and changes the picture, and is then handed to bench::Measure, so later runs
// start from pixels already worked on.
constexpr int32_t kWidth = 6000, kHeight = 4000;

void OnEightWorkersAndOne(benchmark::internal::Benchmark* pBenchmark) {
    pBenchmark->Arg(8)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}

// The work is done where the picture stands, and costs the same whatever that shows.
template <class Work>
void MeasureInPlace(benchmark::State& state, const bench::Picture& picture, Work work) {
    bench::UseWorkers(state.range(0));
    // This row also suits FocusMask, which writes 2 bytes a pixel into memory laid out at 8. Row
    // 500 of the picture starts at byte 500 * 48000 = 24000000, which is where row 2000 of the
    // mask starts, the one through the middle of the focus. The 6000 samples compared are 12000
    // bytes, one whole row of the mask.
    const uint16_t* const row = picture.View().Row(kHeight / 8);
    const std::vector<uint16_t> before(row, row + kWidth);
    if (FAILED(work()) || std::equal(before.begin(), before.end(), row))
        return state.SkipWithError("no effect");
    bench::Measure(state, kWidth * kHeight, work);
}

template <class Work>
void MeasureBlur(benchmark::State& state, Work work) {
    const bench::Picture picture;
    // A pixel is four samples of 2 bytes, hence the stride of 8 bytes a pixel. The region is the
    // whole picture, so nothing is cut off at its edges.
    const BlurImageDesc image{kWidth, kHeight, kWidth * 8, picture.View().first, 0, 0, kWidth, kHeight};
    const auto pBlur = MakeRole<IBlur>(companions::MakeBlur, IID_IBlur);
    MeasureInPlace(state, picture, [&] { return work(*pBlur, image); });
}

void Bokeh(benchmark::State& state, int32_t nStrength) {
    MeasureBlur(state, [&](IBlur& blur, const BlurImageDesc& image) {
        // Preparing is part of the measured work. GetBokehImage answers E_FAIL on an object that
        // was never prepared.
        blur.GenerateBokeh(&image);
        return blur.GetBokehImage(&image, BOKEH_LIGHTS, BOKEH_DISC, nStrength);
    });
}
BENCHMARK_CAPTURE(Bokeh, 50, 50)->Apply(OnEightWorkersAndOne);
BENCHMARK_CAPTURE(Bokeh, 13, 13)->Apply(OnEightWorkersAndOne);

void BokehSteps(benchmark::State& state) {
    // The smaller blurs get full-sized pictures of their own, made before the measured work
    // begins. The check for an effect looks at neither of them.
    const bench::Picture half, quarter;
    MeasureBlur(state, [&](IBlur& blur, const BlurImageDesc& image) {
        blur.GenerateBokeh(&image);
        return blur.GetBokehSteps(&image, half.View().first, quarter.View().first, BOKEH_LIGHTS, BOKEH_DISC,
                                  50);
    });
}
BENCHMARK(BokehSteps)->Name("BokehSteps/50")->Apply(OnEightWorkersAndOne);

void PathBlur(benchmark::State& state) {
    MeasureBlur(state, [](IBlur& blur, const BlurImageDesc& image) {
        blur.GenerateCircularBlur(&image, kWidth / 2, kHeight / 2);
        return blur.GetCircularBlurImage(&image, 50, 0);
    });
}
BENCHMARK(PathBlur)->Name("PathBlur/circular/50")->Apply(OnEightWorkersAndOne);

void FocusMask(benchmark::State& state, bool bCircle) {
    MeasureBlur(state, [&](IBlur& blur, const BlurImageDesc& image) {
        // The mask goes over the front of the picture's own memory. It needs 48 MB of the 192 MB
        // there, so no second buffer is made.
        const FocusMaskTarget target{kWidth, kHeight, kWidth * 2, 0, image.data, 0, 0, kWidth, kHeight};
        const CircleFocus circle{3000, 2000, 500, 3000};
        const LinearFocus band{3000, 2000, 20, 300, 2000};
        return bCircle ? blur.DrawCircleFocusMask(&target, kWidth, kHeight, &circle)
                       : blur.DrawLinearFocusMask(&target, kWidth, kHeight, &band);
    });
}
BENCHMARK_CAPTURE(FocusMask, circle, true)->Apply(OnEightWorkersAndOne);
BENCHMARK_CAPTURE(FocusMask, linear, false)->Apply(OnEightWorkersAndOne);

void Hdr(benchmark::State& state, int32_t nRadius) {
    const bench::Picture picture, small(kWidth / 4, kHeight / 4);
    const auto recordOf = [](Plane<uint16_t> pixels) {
        return HdrImage{pixels.width, pixels.height, pixels.width * 8, 0, pixels.first, kWidth, kHeight};
    };
    // Both records name the full picture of 6000 x 4000 as the one they belong to, though the
    // snapshot has 1500 x 1000 pixels. It has its own memory, so writing the block in place does
    // not change it.
    const HdrImage block = recordOf(picture.View()), snapshot = recordOf(small.View());
    const auto pHdr = MakeRole<IHdr>(companions::MakeHdr, IID_IHdr);
    pHdr->SetStrength(60);
    pHdr->SetRadius(nRadius);
    pHdr->SetDetailGain(2);
    pHdr->SetDetailRadius(nRadius);
    MeasureInPlace(state, picture, [&] {
        // The snapshot is set anew in each run, so its cost is measured along with Process.
        pHdr->SetSnapshot(&snapshot);
        return pHdr->Process(&block);
    });
}
BENCHMARK_CAPTURE(Hdr, 2, 2)->Apply(OnEightWorkersAndOne);
BENCHMARK_CAPTURE(Hdr, 50, 50)->Apply(OnEightWorkersAndOne);

}  // namespace
}  // namespace pixora::testing
