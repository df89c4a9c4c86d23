#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "tasks/effect.h"
#include "tasks/setting.h"
#include "tasks/task_processor.h"

namespace pixora {

class CBaseDataCache;

enum class TaskDevice { Cpu, OpenCL };

// Which OpenCL rows the device of a render can take.
enum class TwinRows { None, Portable, All };

// One way to run a task. The rows of an effect stand in its own file.
struct TaskRow {
    using MakeCache = std::shared_ptr<CBaseDataCache> (*)();
    using FromRecord = std::shared_ptr<CBaseTaskInfo> (*)(const TrTaskInfo&, const SourceFilterContext&);

    TaskID eTaskID;
    int32_t nVersion;  // the first effect version that looks like this
    TaskDevice device;
    std::unique_ptr<CBaseTaskProcessor> (*makeTask)();
    std::unique_ptr<CBaseEffect> (*makeEngine)();  // null: the task has no engine of its own
    TaskID eLinkedTask = TASK_NONE;                // the information task whose record the task builds on
    bool bIntelOnly = false;                       // OpenCL devices of other makers get the CPU row
    MakeCache makeCache = nullptr;
    FromRecord makeSetting = nullptr;  // of the host's record; null: no host pushes the task as this setting
};
using TaskRows = std::span<const TaskRow>;

// Rows that name the same class share the cache of their task.
template <class Cache>
std::shared_ptr<CBaseDataCache> MakeDataCache() {
    return std::make_shared<Cache>();
}

// The engine is the one that the task names, or a version of it.
template <class Task, class Engine = typename Task::EngineType>
constexpr TaskRow MakeTaskRow(TaskID task, int32_t version, TaskDevice device = TaskDevice::Cpu,
                              TaskID linkedTask = TASK_NONE) {
    using Expected = typename Task::EngineType;
    static_assert(std::is_same_v<Engine, Expected> || std::is_base_of_v<Expected, Engine>);
    TaskRow row{task,    version,
                device,  []() -> std::unique_ptr<CBaseTaskProcessor> { return std::make_unique<Task>(); },
                nullptr, linkedTask};
    if constexpr (!std::is_void_v<Engine>) {
        row.makeEngine = []() -> std::unique_ptr<CBaseEffect> { return std::make_unique<Engine>(); };
    }
    if constexpr (requires { typename Task::Cache; }) row.makeCache = MakeDataCache<typename Task::Cache>;
    if constexpr (requires { requires Task::SettingType::kHasRecord; }) {
        using Setting = typename Task::SettingType;
        if (Setting::IsPushedAs(task)) {
            row.makeSetting = [](const TrTaskInfo& info,
                                 const SourceFilterContext& context) -> std::shared_ptr<CBaseTaskInfo> {
                return MakeSetting<Setting>(info, context);
            };
        }
    }
    return row;
}

constexpr TaskRow IntelOnly(TaskRow row) {
    row.bIntelOnly = true;
    return row;
}

// Versions below and above those that there are count as the nearest.
constexpr int32_t KnownVersion(int32_t nVersion) {
    return std::clamp<int32_t>(nVersion, EFFECT_VERSION_3, EFFECT_VERSION_LATEST);
}

// All tasks that the engine can run.
class TaskTable {
public:
    explicit TaskTable(std::vector<TaskRows> rows) : m_rows(std::move(rows)) {}

    // The row with the highest version that is not above the task's; its twin first, if that can be taken.
    // Null: the task is skipped.
    const TaskRow* Find(TaskID task, int32_t version, TwinRows twins = TwinRows::None) const;

    std::span<const TaskRows> Rows() const { return m_rows; }

    // Takes out the information tasks on which none of the tasks builds.
    void DropUnlinked(TaskList& infoTasks, const TaskList& tasks) const;

private:
    std::vector<TaskRows> m_rows;
};

// The engines of an engine object: one for each task and version, made when first asked for.
class CEffectHandler {
public:
    std::shared_ptr<const CBaseEffect> GetEffectByID(const TaskRow& row);

    // One that a processor still has ends with that.
    void m_fnReleaseAllEffects();

private:
    std::mutex m_lock;
    std::map<std::pair<TaskID, int32_t>, std::shared_ptr<const CBaseEffect>> m_engines;
};

// Finds the processor of a task for one image and keeps it. Whoever asks holds the image's lock; blocks have
// theirs from the plan.
class CTaskProcessorFactory {
public:
    CTaskProcessorFactory(const TaskTable& table, CEffectHandler& engines, ImageServices& services)
        : m_table(table), m_engines(engines), m_services(services) {}

    const TaskTable& Table() const { return m_table; }
    // Answers what was used before.
    TwinRows UseTwins(TwinRows twins) { return std::exchange(m_twins, twins); }

    // Null for a task that nothing can run.
    const CBaseTaskProcessor* GetTaskProcesor(const CBaseTaskInfo& task);

    void ReleaseTaskProcessors() { m_processors.clear(); }

private:
    const TaskTable& m_table;
    CEffectHandler& m_engines;
    ImageServices& m_services;
    TwinRows m_twins = TwinRows::None;
    std::map<const TaskRow*, std::unique_ptr<CBaseTaskProcessor>> m_processors;
};

}  // namespace pixora
