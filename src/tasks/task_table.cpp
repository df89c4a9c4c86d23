/*
 * Picks the row that runs a task and makes the engine and processor for it on demand. The factory
 * asks the table for a row, CEffectHandler for the row's engine, and connects both to a new
 * processor. Factories that share a handler share its engines, which its lock guards; processors
 * belong to one factory, which takes no lock itself.
 */
#include "tasks/task_table.h"

#include <algorithm>

#include "platform/clock.h"
#include "runtime/log.h"
#include "runtime/task_names.h"

namespace pixora {

const TaskRow* TaskTable::Find(TaskID task, int32_t version, TwinRows twins) const {
    const int32_t highest = KnownVersion(version);
    const TaskRow* best = nullptr;
    for (const TaskRows& rows : m_rows) {
        for (const TaskRow& row : rows) {
            if (row.eTaskID != task || row.nVersion > highest) continue;
            const TwinRows needed = row.bIntelOnly ? TwinRows::All : TwinRows::Portable;
            if (row.device == TaskDevice::OpenCL && twins < needed) continue;
            // The version counts before the device: a CPU row of version 5 beats an OpenCL row of
            // version 4, and OpenCL wins only between equal versions.
            const auto rank = [](const TaskRow& r) { return std::pair(r.nVersion, r.device); };
            if (!best || rank(row) > rank(*best)) best = &row;
        }
    }
    return best;
}

void TaskTable::DropUnlinked(TaskList& infoTasks, const TaskList& tasks) const {
    std::erase_if(infoTasks, [&](const auto& info) {
        return std::ranges::none_of(tasks, [&](const auto& task) {
            const TaskRow* row = Find(task->eTaskID, task->eEffectVersion);
            return row && row->eLinkedTask == info->eTaskID;
        });
    });
}

std::shared_ptr<const CBaseEffect> CEffectHandler::GetEffectByID(const TaskRow& row) {
    if (!row.makeEngine) return nullptr;
    std::lock_guard lock(m_lock);
    // The key leaves out the device, so a CPU row and its twin share one engine. Building under
    // the lock keeps a second thread from making another.
    auto& engine = m_engines[{row.eTaskID, row.nVersion}];
    if (!engine) {
        DbgLog("[CEffectHandler] GetEffectByID effect(%s) version(%d)", GetTaskName(row.eTaskID).c_str(),
               row.nVersion);
        const double start = platform::Seconds();
        engine = row.makeEngine();
        DbgLog("%s: %f ", "effect class ctor", platform::Seconds() - start);
    }
    return engine;
}

void CEffectHandler::m_fnReleaseAllEffects() {
    std::lock_guard lock(m_lock);
    m_engines.clear();
}

const CBaseTaskProcessor* CTaskProcessorFactory::GetTaskProcesor(const CBaseTaskInfo& task) {
    const TaskRow* row = m_table.Find(task.eTaskID, task.eEffectVersion, m_twins);
    if (!row) return nullptr;
    // Keyed by row, not by version: settings whose versions lead to the same row share a
    // processor.
    if (const auto found = m_processors.find(row); found != m_processors.end()) return found->second.get();
    auto processor = row->makeTask();
    processor->Connect(*row, m_engines.GetEffectByID(*row), m_services);
    return (m_processors[row] = std::move(processor)).get();
}

}  // namespace pixora
