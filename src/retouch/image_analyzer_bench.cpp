/*
 * Times red-eye detection on square pictures and the exposure warning at 8 and 16 bits a sample.
 * Each benchmark looks at a result after its timing, so that a run which did other work is
 * reported as an error.
 */
#include "retouch/image_analyzer.h"

#include <vector>

#include "pixel/buffer_control.h"
#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

// All red and without a catch-light, so that every distance is tried.
void RedEye(benchmark::State& state) {
    const auto side = static_cast<int32_t>(state.range(0));
    std::vector<uint32_t> pixels(static_cast<size_t>(side) * side, 0xFF961E23);
    const BufferData picture{{reinterpret_cast<uint8_t*>(pixels.data())}, {side, side, 4 * side, 8, 255}};
    RedEyeRecoverySetting eye;
    bench::Measure(state, side * side,
                   [&] { CRedEyeDetect().RedEyeDetection(picture, {0, 0, 0, side, side}, eye); });
    if (eye.nDetectionLevel != 70) state.SkipWithError("another way found it");
}
BENCHMARK(RedEye)
    ->Name("Detect/red_eye")
    ->Arg(256)
    ->Arg(1024)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void ExposureWarning(benchmark::State& state) {
    const bench::Picture in, out;
    BufferData source = AsHostPicture(testing::BufferOf(in.View())),
               result = AsHostPicture(testing::BufferOf(out.View()));
    const int32_t white = state.range(0) == 8 ? 255 : 65535;
    // For 8 bits the same memory is relabelled: format and boundary change, while size and stride
    // stay.
    for (BufferData* picture : {&source, &result}) {
        picture->nChannelBoundary = white;
        if (white == 255) picture->ePixelFormat = PF_BGRA32;
    }
    const OvUdExpsrSetting setting{white * 3 / 4, white / 4, {white, 0, 0}, {}, {0, 0, white}};
    // Blackens eight bytes, one pixel at 16 bits or two at 8, for the check at the end.
    std::fill_n(source.pBuffer, 8, 0);
    bench::Measure(state, 24'000'000, [&] {
        COverUnderExposure().GetOvUdExpsrImage(source, result, in.View().Rect(), setting);
    });
    // Blue comes first in memory, and the low byte of 65535 is 255 too, so one test serves both
    // widths.
    if (result.pBuffer[0] != 255) state.SkipWithError("black was not painted");
}
BENCHMARK(ExposureWarning)->Arg(8)->Arg(16)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
