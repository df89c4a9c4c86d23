/*
 * Stores effect data by task and effect version and decides when it has to be made again.
 * UpdateSetting gives the verdict and Generate carries it out. Data can build on that of a linked
 * task with the same version, so the linked data has to be generated first; its bNewData flag
 * carries the news to the task that depends on it.
 */
#include "pipeline/effect_data_pool.h"

namespace pixora {

CBaseEffectData* CEffectDataContainer::Find(const Key& key) const {
    const auto found = m_mapEffectData.find(key);
    return found == m_mapEffectData.end() ? nullptr : found->second.pEffectData.get();
}

CBaseEffectData* CEffectDataContainer::FindLinked(const Key& key) const {
    const TaskID linked = m_table.LinkedTask(key.first);
    return linked == TASK_NONE ? nullptr : Find({linked, key.second});
}

const CBaseEffectData* CEffectDataContainer::GetEffectData(TaskID eTaskID, int32_t nVersion) const {
    return Find({eTaskID, nVersion});
}

const CBaseEffectData* CEffectDataContainer::GetLinkedEffectData(TaskID eTaskID, int32_t nVersion) const {
    return FindLinked({eTaskID, nVersion});
}

// Stored revisions start at 1, which keeps 0 free for no information.
int64_t CEffectDataContainer::GetLinkedRevision(TaskID eTaskID, int32_t nVersion) const {
    const auto found = m_mapEffectData.find({m_table.LinkedTask(eTaskID), nVersion});
    return found == m_mapEffectData.end() ? 0 : found->second.nRevision;
}

bool CEffectDataContainer::UpdateSetting(const CBaseTaskInfo& setting, const SourceInfo& sourceInfo) const {
    const auto found = m_mapEffectData.find(KeyOf(setting));
    if (found == m_mapEffectData.end() || !found->second.pEffectData->Fits(sourceInfo)) return true;
    const CBaseEffectData* linked = FindLinked(found->first);
    // Data made with a link is outdated when the linked data is new, and also when it has
    // disappeared.
    if (linked ? linked->bNewData : found->second.bLinked) return true;
    const auto* known = dynamic_cast<const CBaseEffectSetting*>(found->second.pEffectSetting.get());
    return !known || !known->IsEqualParam(&setting);
}

HRESULT CEffectDataContainer::Generate(const std::shared_ptr<const CBaseTaskInfo>& setting,
                                       const CBaseTaskProcessor& processor, const SourceInfo& sourceInfo) {
    const Key key = KeyOf(*setting);
    // Taking another entry out of a map leaves this pointer valid.
    CBaseEffectData* linked = FindLinked(key);

    // While it is refilled, the data is no part of the pool.
    auto node = m_mapEffectData.extract(key);
    Entry entry = node ? std::move(node.mapped()) : Entry();
    const HRESULT hr = processor.m_fnCreateEffectData(*setting, sourceInfo, linked, entry.pEffectData);
    // Returning here destroys the extracted entry, so old data does not survive a failed refill.
    if (FAILED(hr) || !entry.pEffectData) return hr;

    entry.pEffectSetting = setting;
    entry.bLinked = linked != nullptr;
    entry.nRevision = ++m_nRevision;
    entry.pEffectData->bNewData = true;
    m_mapEffectData[key] = std::move(entry);
    // Cleared only after success, so a failed attempt does not use up the news.
    if (linked) linked->bNewData = false;
    return hr;
}

}  // namespace pixora
