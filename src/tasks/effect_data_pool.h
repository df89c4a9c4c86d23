#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "tasks/base_setting.h"
#include "tasks/effect.h"
#include "tasks/source_info.h"
#include "tasks/task_processor.h"

namespace pixora {

// Keeps the effect data of a picture together with what they were made from, and the records of its
// information tasks: one for each task and effect version. All buffers of the picture share them. Renders
// change it before their blocks run and only look things up from then on.
class CEffectDataContainer {
public:
    // ---- Effect data ----

    const CBaseEffectData* GetEffectData(TaskID eTaskID, int32_t nVersion) const;

    // Whether the task's data has to be made, or made again.
    bool UpdateSetting(const CBaseTaskInfo& setting, const CBaseTaskProcessor& processor,
                       const SourceInfo& sourceInfo) const;

    // Lets the processor make the task's data, or refill it. Data that it could not complete is gone.
    // E_NOTIMPL: the task has none. The data of several tasks may be made side by side.
    HRESULT Generate(const std::shared_ptr<const CBaseTaskInfo>& setting, const CBaseTaskProcessor& processor,
                     const SourceInfo& sourceInfo);

    // ---- Information ----

    InformationRecord GetRecord(TaskID eTaskID, int32_t nVersion) const;

    // Null takes the record away.
    void SetRecord(const CBaseTaskInfo& setting, std::unique_ptr<const CBaseEffectData> record);

private:
    using Key = std::pair<TaskID, int32_t>;
    struct Entry {
        std::unique_ptr<CBaseEffectData> pEffectData;
        std::shared_ptr<const CBaseTaskInfo> pEffectSetting;
        Revision nLinkedRevision = 0;
        ColorSpace eColorSpace = ROMMRGB_SPACE;
    };
    struct Record {
        std::unique_ptr<const CBaseEffectData> data;
        Revision nRevision = 0;
    };

    static Key KeyOf(const CBaseTaskInfo& setting) { return {setting.eTaskID, setting.eEffectVersion}; }

    std::mutex m_lock;  // of the effect data, while they are made
    std::map<Key, Entry> m_mapEffectData;
    std::map<Key, Record> m_mapRecords;
};

}  // namespace pixora
