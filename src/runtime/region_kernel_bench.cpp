/*
 * Times an empty pool run, plane copies, a table lookup, a float curve and the first write to new
 * pages. The copy and lookup cases with workers set the worker count before the loop, call
 * UseWorkers(0) after it and only then compare pixels, so the check costs no measured time and a
 * wrong result is reported as an error. The curve takes its reference from the plain form, and the
 * page case reports a ratio beside its time.
 */
#include "runtime/region_kernel.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

#include "runtime/bench_support.h"
#include "runtime/saturate.h"

#define PIXORA_INL "runtime/kernel_test.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Eight parts that do nothing leave only the pool's own cost. The pool outlives the loop, so
// workers started by the first run serve the later ones.
void EmptyRun(benchmark::State& state) {
    CThreadPool pool;
    for (auto _ : state) pool.Run(8, [](int32_t) { return S_OK; });
}
BENCHMARK(EmptyRun)->Name("ThreadPool/EmptyRun");

void Copy(benchmark::State& state) {
    const bench::Picture source, destination;
    const auto from = source.View(), to = destination.View();
    if (state.range(0) == 0) {
        // The stride counts 16-bit values, not bytes, hence the factor.
        const size_t bytes = from.stride * from.height * sizeof(uint16_t);
        for (auto _ : state) std::memcpy(to.first, from.first, bytes);
        return;
    }
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    for (auto _ : state) CopyPlane(Plane<const uint16_t>(from), to);
    bench::UseWorkers(0);
    if (!std::equal(from.first, from.first + from.stride * from.height, to.first))
        state.SkipWithError("wrong pixels");
}
// 0 workers: one plain memcpy.
BENCHMARK(Copy)
    ->Name("RegionKernel/Copy")
    ->Arg(0)
    ->Arg(1)
    ->Arg(8)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void LookupPicture(benchmark::State& state) {
    std::vector<uint16_t> table(65536);
    // Filling from the back gives table[i] = 65535 - i, so 0 maps to 65535 and 65535 to 0. A
    // kernel that merely copied its input would fail the check below.
    std::iota(table.rbegin(), table.rend(), uint16_t{0});
    const bench::Picture source, destination;
    const auto from = source.View(), to = destination.View();
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    for (auto _ : state) RegionKernel<Split::Rows, INSTRUCTION_SETS(Lookup)>::Run(from, to, table);
    bench::UseWorkers(0);
    const auto isMapped = [&](uint16_t in, uint16_t out) { return out == table[in]; };
    if (!std::equal(from.first, from.first + from.stride * from.height, to.first, isMapped))
        state.SkipWithError("wrong pixels");
}
BENCHMARK(LookupPicture)
    ->Name("RegionKernel/Lookup")
    ->Arg(1)
    ->Arg(8)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void Curve(benchmark::State& state) {
    std::vector<uint16_t> in(4096), out(4096), plain(4096);
    std::iota(in.begin(), in.end(), uint16_t{30000});
    const auto run = [&](auto function, std::vector<uint16_t>& result) {
        const MVRECT all{0, 0, 4096, 1};
        function({all, all}, Plane<const uint16_t>{in.data(), 4096, 1, 4096},
                 Plane<uint16_t>{result.data(), 4096, 1, 4096}, 1.2f);
    };
    using Functions = INSTRUCTION_SETS(Polynomial<uint16_t>);
    // The reference is made once, before the timed loop, from the same 4096 values, 30000 to
    // 34095.
    run(Functions::Choose(InstructionSet::Plain), plain);
    const auto function = Functions::Choose(static_cast<InstructionSet>(state.range(0)));
    for (auto _ : state) run(function, out);
    if (out != plain) state.SkipWithError("other bytes than the plain form");
}
BENCHMARK(Curve)->Name("InstructionSets/Curve")->DenseRange(0, 3);

void FirstTouch(benchmark::State& state) {
    constexpr size_t kBytes = size_t{192} << 20;
    double first = 0, second = 0;
    const auto write = [](const platform::Pages& pages, int value) {
        const auto start = std::chrono::steady_clock::now();
        std::memset(pages.Data(), value, kBytes);
        // Keeps the compiler from dropping the memset as a write nobody reads.
        benchmark::ClobberMemory();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    for (auto _ : state) {
        // Made anew in each iteration, so the first write meets fresh pages and the second the
        // same ones again.
        const platform::Pages pages(kBytes);
        first += write(pages, 1);
        second += write(pages, 2);
    }
    state.counters["first/second"] = first / second;
}
BENCHMARK(FirstTouch)->Name("Pages/FirstTouch")->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
