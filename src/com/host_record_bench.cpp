/*
 * Measures what a default construction of TrTaskInfo costs, in static memory so that no allocation
 * is counted, beside a plain memcpy of the same size. Each Construct pass destroys its record
 * before the next one reuses g_Memory.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <new>

#include "pixora/task_info.h"

namespace pixora {
namespace {

alignas(64) unsigned char g_Memory[sizeof(TrTaskInfo)];
alignas(64) unsigned char g_Source[sizeof(TrTaskInfo)];

void Construct(benchmark::State& state) {
    for (auto _ : state) {
        TrTaskInfo* const pRecord = new (g_Memory) TrTaskInfo;
        benchmark::DoNotOptimize(pRecord);
        // Counts as a read of all memory, or the optimizer could drop the constructor's stores.
        benchmark::ClobberMemory();
        if (pRecord->vignetteSetting.nFeather != 100) state.SkipWithError("a default is missing");
        pRecord->~TrTaskInfo();
    }
}
BENCHMARK(Construct)->Name("HostRecord/Construct");

// What the construction is measured against.
void Copy(benchmark::State& state) {
    for (auto _ : state) {
        std::memcpy(g_Memory, g_Source, sizeof(g_Memory));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Copy)->Name("HostRecord/Copy");

}  // namespace
}  // namespace pixora
