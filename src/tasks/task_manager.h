// Lists of tasks: adding, finding, and the order in which tasks run.
#pragma once

#include <cstdint>
#include <memory>

#include "tasks/base_setting.h"
#include "tasks/lent_tables.h"
#include "tasks/task_order.h"

namespace pixora {

// The first task with the identifier, or the end of the list.
TaskList::const_iterator FindTask(const TaskList& tasks, TaskID eTaskID);

bool HasTaskId(const TaskList& tasks, TaskID eTaskID);

// 0 for an empty list.
int32_t GetMaxEffectVersion(const TaskList& tasks);

// The first task with the identifier; E_FAIL if there is none, and ptrTask stays as it was.
HRESULT FindTaskById(TaskID eTaskID, TaskList& tasks, std::shared_ptr<CBaseTaskInfo>& ptrTask,
                     bool bRemove = false);

// Adds a task. Of most tasks a list holds one: the new one merges into the last of its kind, or replaces it.
void AddOrReplaceTask(const std::shared_ptr<CBaseTaskInfo>& ptrTask, TaskList& tasks);

// Which order holds for these tasks.
ExecutionOrder OrderFor(const TaskList& tasks);

// Brings the tasks into the order in which they run. Equal tasks keep their order.
void SortTasks(TaskList& tasks);

// A task list as the host edits it. Records of the tasks that it answers may point to tables, which live as
// long as the list.
class CTaskManager {
public:
    HRESULT AddTasks(const TaskList& tasks);  // all or none

    // Takes the last task out. An empty list succeeds too and leaves ptrTask as it was.
    HRESULT PopTask(std::shared_ptr<CBaseTaskInfo>& ptrTask);

    // Removes the tasks from beginIndex up to but not including endIndex. S_FALSE: there is no such range.
    HRESULT EraseTask(uint32_t beginIndex, uint32_t endIndex);

    HRESULT ClearTask();

    // E_FAIL for an index outside the list.
    HRESULT GetTask(uint32_t index, std::shared_ptr<CBaseTaskInfo>& ptrTask);

    const TaskList& Tasks() const { return m_ptrTaskInfos; }

protected:
    TaskList m_ptrTaskInfos;

private:
    LentTables m_lentTables;
};

}  // namespace pixora
