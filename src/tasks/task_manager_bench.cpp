#include <benchmark/benchmark.h>

#include "tasks/no_setting_task.h"
#include "tasks/task_manager.h"
#include "tasks/task_order.h"

namespace pixora {
namespace {

// Forty edits as a host pushes them: the list is sorted after each.
void Push40(benchmark::State& state) {
    TaskList pushed;
    for (int32_t id = 1023; pushed.size() < 40; --id) {
        const auto task = static_cast<TaskID>(id);
        if (GetExecutionRank(EXECUTION_ORDER_A, task))
            pushed.push_back(std::make_shared<CNoSettingTask>(task));
    }
    for (auto _ : state) {
        TaskList tasks;
        for (const auto& ptrTask : pushed) {
            AddOrReplaceTask(ptrTask, tasks);
            SortTasks(tasks);
        }
        if (tasks.size() != 40) state.SkipWithError("tasks are missing");
    }
}
BENCHMARK(Push40)->Name("TaskList/Push40")->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace pixora
