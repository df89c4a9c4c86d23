/*
 * Measures converting a picture to L*a*b* or L*u*v* and back, with one and with eight workers.
 * Convert walks the rows of its part in pieces of 256 pixels, and the ThereAndBack overload for
 * the context sends each piece through small buffers on the stack. After the measurement one pixel
 * is compared with its source.
 */
#include "pixel/lab_luv.h"

#include <benchmark/benchmark.h>

#include <algorithm>

#include "runtime/bench_support.h"

namespace pixora {
namespace {

constexpr int32_t kPixels = 256;

// The count must not exceed kPixels, the size of the buffers. L has 16 bits here but 32 in the
// L*u*v* rows, hence two overloads.
void ThereAndBack(const CLABColorContext& context, const uint16_t* in, uint16_t* out, int32_t count) {
    uint16_t L[kPixels];
    int32_t a[kPixels], b[kPixels];
    context.RGBToLABRow(in, L, a, b, count);
    context.LABToRGBRow(L, a, b, out, count);
}

void ThereAndBack(const CLUVColorContext& context, const uint16_t* in, uint16_t* out, int32_t count) {
    int32_t L[kPixels], u[kPixels], v[kPixels];
    context.RGBToLUVRow(in, L, u, v, count);
    context.LUVToRGBRow(L, u, v, out, count);
}

template <class Context>
HRESULT Convert(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                const Context& context) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = 0; x < source.width; x += kPixels) {
            // The last piece of a row may be shorter than 256.
            ThereAndBack(context, source.At(x, y), destination.At(x, y), std::min(kPixels, source.width - x));
        }
    }
    return S_OK;
}

template <class Context>
void Rows(benchmark::State& state) {
    constexpr auto kKernel = &Convert<Context>;
    // Static, so its table of 65536 entries is built once, before the measurement, and stays off
    // the stack.
    static const Context context;
    const bench::Picture source, destination;
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, [&] {
        // One instruction set is enough for Convert, because the row methods choose their own at
        // each call.
        RegionKernel<Split::Rows, OneInstructionSet<kKernel>>::Run(source.View(), destination.View(),
                                                                   context);
    });
    bench::UseWorkers(0);
    const uint16_t *in = source.View().At(4321, 1234), *out = destination.View().At(4321, 1234);
    for (int c = 0; c < 3; ++c) {
        if (std::abs(in[c] - out[c]) > 30) state.SkipWithError("wrong pixels");
    }
}
BENCHMARK(Rows<CLABColorContext>)
    ->Name("Lab/rows")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Rows<CLUVColorContext>)
    ->Name("Luv/rows")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
