/*
 * Decides which cached task data survives into the next render. The manager's BeginRun walks the
 * plan in order, makes a cache for a task that names one, and gives it the tasks before it; the
 * cache compares them with its last run and invalidates itself on a difference. Blocks then ask
 * GetCacheData until the run ends.
 */
#include "cache/data_cache.h"

#include <algorithm>

namespace pixora {

void CBaseDataCache::BeginRun(PlannedTasks front, const PlannedTask& task) {
    // The null test comes first: on the first run there is no earlier setting to compare.
    if (!m_task.setting || m_task.setting->eEffectVersion != task.setting->eEffectVersion ||
        (FollowsInput() && !AreSameTasks(m_front, front)) || IsTaskChanged(m_task, task))
        Invalidate();
    m_front = std::move(front);
    m_task = task;
}

void CDataCacheManager::SetEnable(bool bEnable) {
    m_bEnable = bEnable;
    if (!bEnable) ClearCache();
}

void CDataCacheManager::KeepOnly(std::span<const PlannedTask> tasks) {
    std::erase_if(m_caches, [&](const auto& slot) {
        const auto task = std::ranges::find(tasks, slot.first, &PlannedTask::ID);
        return task == tasks.end() || task->processor->Row().makeCache != slot.second.make;
    });
}

void CDataCacheManager::BeginRun(std::span<const PlannedTask> tasks) {
    if (!m_bEnable) return;
    PlannedTasks front;
    for (const PlannedTask& task : tasks) {
        if (const TaskRow::MakeCache make = task.processor->Row().makeCache) {
            Slot& slot = m_caches[task.ID()];
            // A cache from another make function is replaced, because CachedData casts the entries
            // to its own type without a check.
            if (slot.make != make) slot = {make, make()};
            slot.cache->BeginRun(front, task);
        }
        // Tasks that only look do not shape the input: with A, B, C and B only looking, C gets
        // {A}.
        if (!task.processor->Kind().bOnlyLooks) front.push_back(task);
    }
    m_bRunning = true;
}

BaseTaskCache* CDataCacheManager::GetCacheData(TaskID eTaskID, int32_t nKey, const MVRECT& rect) {
    const auto found = m_caches.find(eTaskID);
    return m_bRunning && found != m_caches.end() ? found->second.cache->GetCacheData(nKey, rect) : nullptr;
}

}  // namespace pixora
