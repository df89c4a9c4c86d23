#pragma once

#include <string>

#include "pixora/results.h"
#include "pixora/task_ids.h"
#include "platform/clock.h"
#include "runtime/configuration.h"
#include "runtime/guarded.h"
#include "runtime/performance_center.h"
#include "runtime/task_names.h"

namespace pixora {

// Adds a performance record while they are on. Its name is a text, a task's name or both.
inline void RecordStep(PerformanceCategory category, double seconds, const char* text,
                       TaskID task = TASK_NONE) {
    if (!s_lEnablePerf.load(std::memory_order_relaxed)) return;
    Guarded([&] {
        return g_PerformanceCenter.AddRecord(category, task == TASK_NONE ? text : text + GetTaskName(task),
                                             seconds);
    });
}

// Records how long it lives.
class StepTime {
public:
    explicit StepTime(PerformanceCategory category, const char* text, TaskID task = TASK_NONE)
        : m_category(category), m_text(text), m_task(task) {}
    StepTime(const StepTime&) = delete;
    ~StepTime() { RecordStep(m_category, platform::Seconds() - m_start, m_text, m_task); }

private:
    const PerformanceCategory m_category;
    const char* const m_text;
    const TaskID m_task;
    const double m_start = platform::Seconds();
};

}  // namespace pixora
