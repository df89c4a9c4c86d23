#include "cache/data_cache.h"

#include <algorithm>

#include "cache/same_task.h"

namespace pixora {

bool CBaseDataCache::IsUpstreamChanged(const DataCacheRun& run) const {
    const auto positionIn = [this](const TaskList& tasks) {
        return static_cast<size_t>(FindTask(tasks, m_eTaskID) - tasks.begin());
    };
    const size_t position = positionIn(run.current);
    if (position == run.current.size() || position != positionIn(run.previous)) return true;
    if (position == run.previous.size()) return true;
    for (size_t i = 0; i < position; ++i) {
        if (PastesPatches(run.current[i]->eTaskID)) return true;
        if (!IsSameTask(*run.previous[i], *run.current[i], run.factory)) return true;
    }
    return run.previous[position]->eEffectVersion != run.current[position]->eEffectVersion;
}

void CDataCacheManager::SetEnable(bool bEnable) {
    m_bEnable = bEnable;
    if (bEnable) return;
    for (const auto& cache : m_caches) cache->ClearCache();
}

HRESULT CDataCacheManager::BeginRun(const MVRECT& region, const TaskList& tasks) {
    if (!m_bEnable) return S_OK;
    // Keeping a picture between two tasks changes nothing for those behind.
    TaskList current = tasks;
    std::erase_if(current, [](const auto& task) { return task->eTaskID == TASK_CACHE_BUFFER; });
    const DataCacheRun run{m_vecPtrPreTaskInfos, current, region == m_rectPreRegion, m_factory};
    for (const auto& cache : m_caches) cache->BeginRun(run);
    m_rectPreRegion = region;
    m_vecPtrPreTaskInfos = std::move(current);
    return S_OK;
}

HRESULT CDataCacheManager::PrepareBlocks(const TaskList& tasks, const HostRows& source, int32_t nBlockCount) {
    for (const auto& cache : m_caches) {
        if (HasTaskId(tasks, cache->GetTaskID())) CHECK_HR(cache->PrepareBlocks(source, nBlockCount));
    }
    return S_OK;
}

HRESULT CDataCacheManager::EndRun() {
    for (const auto& cache : m_caches) cache->EndRun();
    return S_OK;
}

CBaseDataCache* CDataCacheManager::GetDataCache(TaskID eTaskID) const {
    const auto found =
        std::ranges::find(m_caches, eTaskID, [](const auto& cache) { return cache->GetTaskID(); });
    return found == m_caches.end() ? nullptr : found->get();
}

BaseTaskCache* CDataCacheManager::GetCacheData(TaskID eTaskID, int32_t nKey, const MVRECT& rect,
                                               bool& bDirty) {
    CBaseDataCache* cache = GetDataCache(eTaskID);
    if (!cache || !(m_bEnable || cache->IsAlwaysOn())) return nullptr;
    BaseTaskCache* entry = cache->GetCacheData(nKey, rect);
    if (entry) bDirty = !entry->bValid;
    return entry;
}

}  // namespace pixora
