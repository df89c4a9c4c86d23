#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>

#include "tasks/base_setting.h"
#include "tasks/effect.h"
#include "tasks/source_info.h"
#include "tasks/task_table.h"

namespace pixora {

// Keeps the effect data of a picture together with the settings they were made from, one for each task and
// effect version. All buffers of the picture share them. Renders change it before their blocks run and only
// look things up from then on.
class CEffectDataContainer {
public:
    explicit CEffectDataContainer(const TaskTable& table) : m_table(table) {}

    const CBaseEffectData* GetEffectData(TaskID eTaskID, int32_t nVersion) const;

    // That of the information task which the task builds on.
    const CBaseEffectData* GetLinkedEffectData(TaskID eTaskID, int32_t nVersion) const;

    // Another number whenever the information that the task builds on was made again; 0 without any.
    int64_t GetLinkedRevision(TaskID eTaskID, int32_t nVersion) const;

    // Whether the task's data has to be made, or made again.
    bool UpdateSetting(const CBaseTaskInfo& setting, const SourceInfo& sourceInfo) const;

    // Lets the processor make the task's data, or refill it. Data that it could not complete is gone.
    // E_NOTIMPL: the task has none.
    HRESULT Generate(const std::shared_ptr<const CBaseTaskInfo>& setting, const CBaseTaskProcessor& processor,
                     const SourceInfo& sourceInfo);

    void Remove(const CBaseTaskInfo& setting) { m_mapEffectData.erase(KeyOf(setting)); }

private:
    using Key = std::pair<TaskID, int32_t>;
    struct Entry {
        std::unique_ptr<CBaseEffectData> pEffectData;
        std::shared_ptr<const CBaseTaskInfo> pEffectSetting;
        bool bLinked = false;  // made with linked data
        int64_t nRevision = 0;
    };

    static Key KeyOf(const CBaseTaskInfo& setting) { return {setting.eTaskID, setting.eEffectVersion}; }
    CBaseEffectData* Find(const Key& key) const;
    CBaseEffectData* FindLinked(const Key& key) const;

    const TaskTable& m_table;
    std::map<Key, Entry> m_mapEffectData;
    int64_t m_nRevision = 0;
};

}  // namespace pixora
