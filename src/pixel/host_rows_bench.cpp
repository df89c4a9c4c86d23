/*
 * Times how host pictures are taken into a buffer and written back, at 8 and 16 bits a sample.
 * HostPicture lays a host description over the memory of a bench::Picture, which must therefore
 * outlive it, and CBufferControl does the copying. Each benchmark compares one sample, so that a
 * wrong copy ends in an error and not in a time.
 */
#include <benchmark/benchmark.h>

#include "pixel/buffer_control.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

constexpr int64_t kPixels = int64_t{6000} * 4000;

// A host picture over the samples of a noisy one, with 8 or 16 bits a sample.
BufferData HostPicture(const bench::Picture& picture, int32_t bits) {
    const auto view = picture.View();
    BufferData host;
    host.pBuffer = reinterpret_cast<uint8_t*>(view.first);
    host.nWidth = view.width;
    host.nHeight = view.height;
    // Four channels of bits / 8 bytes make bits / 2 bytes a pixel: 4 at 8 bits, 8 at 16.
    host.nStride = view.width * bits / 2;
    host.nColorDepth = bits;
    host.nChannelBoundary = (1 << bits) - 1;
    host.ePixelFormat = bits == 8 ? PF_BGRA32 : PF_BGRA64;
    return host;
}

void RegionIn(benchmark::State& state, int32_t bits) {
    const bench::Picture picture;
    const BufferData host = HostPicture(picture, bits);
    const int32_t x = 4321, y = 3210;
    uint16_t expected[3];
    CBufferControl::m_fnGetPixelRGB(host, x, y, expected);
    bench::Measure(state, kPixels, [&] {
        OwnedPixelBuffer buffer;
        CBufferControl::m_fnPreProcessInputBufferROI(host, buffer, {0, 0, host.nWidth, host.nHeight});
        // The reference has red first; in the buffer it comes third, after blue and green.
        if (buffer.At(x, y)[2] != expected[0]) state.SkipWithError("wrong pixels");
    });
}
BENCHMARK_CAPTURE(RegionIn, 8, 8)
    ->Name("Host/region_in_8bit")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RegionIn, 16, 16)
    ->Name("Host/region_in_16bit")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void WriteBack(benchmark::State& state) {
    const bench::Picture picture, output;
    const BufferData host = HostPicture(output, 8);
    OwnedPixelBuffer buffer;
    CBufferControl::m_fnPreProcessInputBuffer(HostPicture(picture, 16), buffer);
    bench::Measure(state, kPixels, [&] { CBufferControl::m_fnPostProcessOutputBuffer(host, buffer); });
    // Sample 12345 is the green of pixel 3086 (4 * 3086 + 1) in the first row, so no stride comes
    // in.
    if (host.pBuffer[12345] != buffer.pBuffer[12345] >> 8) state.SkipWithError("wrong pixels");
}
BENCHMARK(WriteBack)->Name("Host/write_back_8bit")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
