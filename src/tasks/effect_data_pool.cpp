/*
 * Stores effect data and information records by task and version, and decides when data is stale.
 * A caller asks UpdateSetting first and runs Generate if it says true; GetEffectData then finds
 * the result. Lookups take no lock, so they must not overlap with changes.
 */
#include "tasks/effect_data_pool.h"

namespace pixora {

const CBaseEffectData* CEffectDataContainer::GetEffectData(TaskID eTaskID, int32_t nVersion) const {
    const auto found = m_mapEffectData.find({eTaskID, nVersion});
    return found == m_mapEffectData.end() ? nullptr : found->second.pEffectData.get();
}

bool CEffectDataContainer::UpdateSetting(const CBaseTaskInfo& setting, const CBaseTaskProcessor& processor,
                                         const SourceInfo& sourceInfo) const {
    const auto found = m_mapEffectData.find(KeyOf(setting));
    if (found == m_mapEffectData.end()) return true;
    const Entry& entry = found->second;
    if (!processor.CanUse(*entry.pEffectData) || !entry.pEffectData->Fits(sourceInfo) ||
        entry.eColorSpace != processor.GetWorkColorSpace() ||
        entry.nLinkedRevision != processor.LinkedRecord(setting).nRevision)
        return true;
    // A stored setting of another kind cannot be compared, so its data is made again.
    const auto* known = dynamic_cast<const CBaseEffectSetting*>(entry.pEffectSetting.get());
    return !known || !known->IsEqualParam(&setting);
}

HRESULT CEffectDataContainer::Generate(const std::shared_ptr<const CBaseTaskInfo>& setting,
                                       const CBaseTaskProcessor& processor, const SourceInfo& sourceInfo) {
    // While it is refilled, the data is no part of the pool.
    std::unique_lock lock(m_lock);
    auto node = m_mapEffectData.extract(KeyOf(*setting));
    lock.unlock();
    // Data of the matching class is handed back to be refilled; otherwise the processor starts
    // from null.
    Entry entry = node && processor.CanUse(*node.mapped().pEffectData) ? std::move(node.mapped()) : Entry();
    // Data and revision come from one lookup, so the revision stored below belongs to what was
    // read.
    const InformationRecord linked = processor.LinkedRecord(*setting);
    const HRESULT hr = processor.CreateEffectData(*setting, sourceInfo, linked.data, entry.pEffectData);
    if (FAILED(hr) || !entry.pEffectData) return hr;

    entry.pEffectSetting = setting;
    entry.nLinkedRevision = linked.nRevision;
    entry.eColorSpace = processor.GetWorkColorSpace();
    lock.lock();
    m_mapEffectData[KeyOf(*setting)] = std::move(entry);
    return hr;
}

InformationRecord CEffectDataContainer::GetRecord(TaskID eTaskID, int32_t nVersion) const {
    const auto found = m_mapRecords.find({eTaskID, nVersion});
    if (found == m_mapRecords.end()) return {};
    return {found->second.data.get(), found->second.nRevision};
}

void CEffectDataContainer::SetRecord(const CBaseTaskInfo& setting,
                                     std::unique_ptr<const CBaseEffectData> record) {
    // Removing a record that is not there must not create a new revision, which would make
    // dependent data look stale.
    if (!record && !GetRecord(setting.eTaskID, setting.eEffectVersion).data) return;
    // A removed record stays as an entry with null data, so its new revision shows the change.
    m_mapRecords[KeyOf(setting)] = {std::move(record), NewRevision()};
}

}  // namespace pixora
