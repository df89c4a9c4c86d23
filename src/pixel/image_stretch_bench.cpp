/*
 * Times StretchImage on a shrink from 4000 x 3000 to 1480 x 1110 pixels of four 16-bit samples.
 * Resize describes both pictures once, outside the measured part, and fromRows picks what is read:
 * the block itself or pointers to its rows. Both lead to the same pixels, so that their times can
 * be compared.
 */
#include "pixel/image_stretch.h"

#include <vector>

#include "runtime/bench_support.h"

namespace pixora {
namespace {

// 12 megapixels to 37 %, from one block or from row pointers.
void Resize(benchmark::State& state, StretchMode mode, bool fromRows) {
    const bench::Picture source(4000, 3000), destination(1480, 1110);
    // The stride counts bytes: four samples of two bytes are 8 a pixel, 32000 for a source row.
    const auto describe = [](const bench::Picture& picture, auto data) {
        const auto view = picture.View();
        data.nWidth = view.width;
        data.nHeight = view.height;
        data.nStride = view.width * 8;
        data.ePixelFormat = PF_BGRA64;
        return data;
    };
    BufferData from = describe(source, BufferData{}), to = describe(destination, BufferData{});
    from.pBuffer = reinterpret_cast<uint8_t*>(source.View().first);
    to.pBuffer = reinterpret_cast<uint8_t*>(destination.View().first);
    std::vector<uint8_t*> rows(from.nHeight);
    for (int32_t y = 0; y < from.nHeight; ++y) rows[y] = reinterpret_cast<uint8_t*>(source.View().Row(y));
    BufferDataChunk chunk = describe(source, BufferDataChunk{});
    chunk.ppBuffer = rows.data();

    HRESULT hr = S_OK;
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, int64_t{from.nWidth} * from.nHeight, [&] {
        const CImageStretch stretch;
        // A failure code has the sign bit set and or-ing never clears it, so one check at the end
        // catches a failure in any run.
        hr |= fromRows ? stretch.StretchImage(chunk, to, mode) : stretch.StretchImage(from, to, mode);
    });
    bench::UseWorkers(0);
    if (FAILED(hr)) state.SkipWithError("failed");
}
BENCHMARK_CAPTURE(Resize, linear, MV_STRETCH_IPP_LINEAR, false)
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Resize, lanczos, MV_STRETCH_IPP_LANCZOS, false)
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Resize, lanczos_from_rows, MV_STRETCH_IPP_LANCZOS, true)
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
