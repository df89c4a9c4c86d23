/*
 * Edits task lists and puts them into running order. Adding compares a task only with the last one
 * of its identifier and does not sort, so SortTasks has to follow. That chooses one order from the
 * whole list, and a single added task can change where the others stand. The manager edits its own
 * list by index, without merging or sorting, and passes the tasks it hands out through
 * m_lentTables.
 */
#include "tasks/task_manager.h"

#include <algorithm>

#include "tasks/task_role.h"

namespace pixora {
namespace {

// Of a derived step that stands twice in a list, the render would take the older one.
bool IsSingleInstance(const CBaseTaskInfo& task) {
    const TaskRole role = RoleOf(task.eTaskID);
    return task.bDerived || role == TaskRole::Adjustment || role == TaskRole::Query;
}

auto HasId(TaskID eTaskID) {
    return [eTaskID](const std::shared_ptr<CBaseTaskInfo>& ptrTask) { return ptrTask->eTaskID == eTaskID; };
}

}  // namespace

TaskList::const_iterator FindTask(const TaskList& tasks, TaskID eTaskID) {
    return std::find_if(tasks.begin(), tasks.end(), HasId(eTaskID));
}

bool HasTaskId(const TaskList& tasks, TaskID eTaskID) {
    return FindTask(tasks, eTaskID) != tasks.end();
}

int32_t GetMaxEffectVersion(const TaskList& tasks) {
    int32_t nVersion = 0;
    for (const auto& ptrTask : tasks) nVersion = std::max(nVersion, ptrTask->eEffectVersion);
    return nVersion;
}

HRESULT FindTaskById(TaskID eTaskID, TaskList& tasks, std::shared_ptr<CBaseTaskInfo>& ptrTask, bool bRemove) {
    const auto found = FindTask(tasks, eTaskID);
    if (found == tasks.end()) return E_FAIL;
    // Shared ownership taken before the erase keeps the task alive for the caller.
    ptrTask = *found;
    if (bRemove) tasks.erase(found);
    return S_OK;
}

void AddOrReplaceTask(const std::shared_ptr<CBaseTaskInfo>& ptrTask, TaskList& tasks) {
    if (IsSingleInstance(*ptrTask)) {
        const auto last = std::find_if(tasks.rbegin(), tasks.rend(), HasId(ptrTask->eTaskID));
        if (last != tasks.rend()) {
            // Caches compare their lists with this one, so the task they know must not change.
            std::shared_ptr<CBaseTaskInfo> merged = (*last)->DeepCopy();
            if (merged->MergeFrom(ptrTask.get()) == S_OK) {
                *last = std::move(merged);
                return;
            }
            // base() lies one element behind its reverse iterator, so the step by next makes it
            // point at the old task itself. The new one then goes to the end, not into the old
            // place.
            tasks.erase(std::next(last).base());
        }
    }
    tasks.push_back(ptrTask);
}

ExecutionOrder OrderFor(const TaskList& tasks) {
    // This comes before the version and black and white, so the detection outweighs both.
    if (HasTaskId(tasks, TASK_DETECT_AUTO_TONE)) return EXECUTION_ORDER_B;
    const bool bBlackWhite = HasTaskId(tasks, TASK_BLACK_WHITE);
    // One task of version 7 is enough: beside tasks of version 6 the maximum is 7, and the newer
    // order holds for all.
    if (GetMaxEffectVersion(tasks) >= EFFECT_VERSION_7) {
        return bBlackWhite ? EXECUTION_ORDER_C : EXECUTION_ORDER_A;
    }
    return bBlackWhite ? EXECUTION_ORDER_E : EXECUTION_ORDER_D;
}

void SortTasks(TaskList& tasks) {
    const ExecutionOrder order = OrderFor(tasks);
    std::stable_sort(tasks.begin(), tasks.end(), [order](const auto& a, const auto& b) {
        return GetExecutionRank(order, a->eTaskID) < GetExecutionRank(order, b->eTaskID);
    });
}

HRESULT CTaskManager::AddTasks(const TaskList& tasks) {
    m_ptrTaskInfos.insert(m_ptrTaskInfos.end(), tasks.begin(), tasks.end());
    return S_OK;
}

HRESULT CTaskManager::PopTask(std::shared_ptr<CBaseTaskInfo>& ptrTask) {
    if (m_ptrTaskInfos.empty()) return S_OK;
    ptrTask = m_lentTables.Lend(m_ptrTaskInfos.back());  // without memory for it, the task stays
    m_ptrTaskInfos.pop_back();
    return S_OK;
}

HRESULT CTaskManager::EraseTask(uint32_t beginIndex, uint32_t endIndex) {
    // The two conditions bound both iterators: of five tasks, 3 to 7 is refused whole rather than
    // cut to 3 to 5.
    if (beginIndex >= endIndex || endIndex > m_ptrTaskInfos.size()) return S_FALSE;
    m_ptrTaskInfos.erase(m_ptrTaskInfos.begin() + beginIndex, m_ptrTaskInfos.begin() + endIndex);
    return S_OK;
}

HRESULT CTaskManager::ClearTask() {
    m_ptrTaskInfos.clear();
    return S_OK;
}

HRESULT CTaskManager::GetTask(uint32_t index, std::shared_ptr<CBaseTaskInfo>& ptrTask) {
    if (index >= m_ptrTaskInfos.size()) return E_FAIL;
    ptrTask = m_lentTables.Lend(m_ptrTaskInfos[index]);
    return S_OK;
}

}  // namespace pixora
