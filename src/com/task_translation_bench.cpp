/*
 * Measures how long one record takes to become tasks, for a record that yields several and one
 * that yields a single task.
 */
#include <benchmark/benchmark.h>

#include "com/task_translation.h"

namespace pixora {
namespace {

void Translate(benchmark::State& state, TaskID eTaskID, size_t nTasks) {
    TrTaskInfo info;
    info.eTaskID = eTaskID;
    info.eEffectVersion = EFFECT_VERSION_8;
    // Without fill light the light task is left out, and TASK_TONE gives 2 tasks instead of 3.
    info.toneSetting.nFillLight = 20;
    for (auto _ : state) {
        TaskList tasks, infoTasks;
        TranslateTask(info, PROCESS_NORMAL, tasks, infoTasks);
        if (tasks.size() != nTasks) state.SkipWithError("tasks are missing");
    }
}
BENCHMARK_CAPTURE(Translate, Tone, TASK_TONE, 3)->Name("Translate/Tone");
BENCHMARK_CAPTURE(Translate, WhiteBalance, TASK_WHITE_BALANCE, 1)->Name("Translate/WhiteBalance");

}  // namespace
}  // namespace pixora
