// Data that expensive tasks keep from one render of an image to the next.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "pixel/host_rows.h"
#include "runtime/check.h"
#include "tasks/image_services.h"
#include "tasks/task_manager.h"
#include "tasks/task_table.h"

namespace pixora {

// What a task computed for one key: a block, an eye, a face. A derived entry owns its buffers and has
//   static constexpr TaskID kTaskID              whose data it is
//   static constexpr const char* kContent        what the log calls it
//   HRESULT CreateCache(int32_t width, int32_t height)   makes the buffers; those of the right size may stay
struct BaseTaskCache {
    MVRECT rect;          // what the buffers are for
    bool bValid = false;  // the data is complete, and nothing that it was made from has changed

    // Whether a change of the task's own setting spoils the data. Most data is made from the input alone.
    static bool IsSettingChanged(const CBaseTaskInfo& /*previous*/, const CBaseTaskInfo& /*current*/) {
        return false;
    }
};

// What a cache has to know of the render that begins.
struct DataCacheRun {
    const TaskList& previous;  // the block tasks of the last render with caching on
    const TaskList& current;
    bool bSameRegion;
    CTaskProcessorFactory& factory;
};

// The data of one task. All but GetCacheData is called on the render's thread while no block runs.
class CBaseDataCache {
public:
    explicit CBaseDataCache(TaskID task) : m_eTaskID(task) {}
    virtual ~CBaseDataCache() = default;

    TaskID GetTaskID() const { return m_eTaskID; }

    // Whether tasks get entries even while caching is off.
    virtual bool IsAlwaysOn() const { return false; }

    virtual void ClearCache() = 0;

    // Forgets what does not hold for the coming render.
    virtual void BeginRun(const DataCacheRun&) {}
    virtual HRESULT PrepareBlocks(const HostRows& /*source*/, int32_t /*nBlockCount*/) { return S_OK; }
    virtual void EndRun() {}

    // The entry of a key with buffers for the rectangle; null: the task has to use memory of its own.
    virtual BaseTaskCache* GetCacheData(int32_t nKey, const MVRECT& rect) = 0;

protected:
    // Whether the task stands elsewhere in the list, or anything before it has changed.
    bool IsUpstreamChanged(const DataCacheRun& run) const;

private:
    const TaskID m_eTaskID;
};

// One entry for each key. It holds as long as the region, the tasks before its own and what IsSettingChanged
// looks at stay the same, and goes when its task has left the list.
template <class Entry>
class CKeyedDataCache : public CBaseDataCache {
public:
    CKeyedDataCache() : CBaseDataCache(Entry::kTaskID) {}

    void ClearCache() override { m_entries.clear(); }

    void BeginRun(const DataCacheRun& run) override {
        const auto current = FindTask(run.current, GetTaskID());
        if (current == run.current.end()) return ClearCache();
        const auto previous = FindTask(run.previous, GetTaskID());
        if (run.bSameRegion && !IsUpstreamChanged(run) && !Entry::IsSettingChanged(**previous, **current))
            return;
        for (auto& entry : m_entries) entry.second.bValid = false;
    }

    BaseTaskCache* GetCacheData(int32_t nKey, const MVRECT& rect) override {
        Entry& entry = Find(nKey);
        if (entry.bValid && entry.rect == rect) return &entry;
        entry.bValid = false;
        entry.rect = rect;
        return FAILED(entry.CreateCache(rect.Width(), rect.Height())) ? nullptr : &entry;
    }

protected:
    std::map<int32_t, Entry> m_entries;

private:
    // Blocks ask side by side, each for keys of its own, so an entry that was found needs no lock.
    Entry& Find(int32_t nKey) {
        std::lock_guard lock(m_lock);
        return m_entries[nKey];
    }

    std::mutex m_lock;
};

using DataCaches = std::vector<std::unique_ptr<CBaseDataCache>>;

// One of each kind, for a new image.
DataCaches MakeDataCaches();

// The caches of one image.
class CDataCacheManager {
public:
    CDataCacheManager(CTaskProcessorFactory& factory, DataCaches caches)
        : m_factory(factory), m_caches(std::move(caches)) {}

    // Off, it keeps nothing.
    void SetEnable(bool bEnable);

    // Data that depends on earlier tasks is made anew in the next render, whatever those are.
    void ForgetRuns() { m_vecPtrPreTaskInfos.clear(); }

    // Around the blocks of a render, on its thread.
    HRESULT BeginRun(const MVRECT& region, const TaskList& tasks);
    HRESULT PrepareBlocks(const TaskList& tasks, const HostRows& source, int32_t nBlockCount);
    HRESULT EndRun();

    // Null for a task without a cache.
    CBaseDataCache* GetDataCache(TaskID eTaskID) const;

    // The entry of a key, for a block's task. `bDirty`: its data has to be computed, and bValid set once that
    // is complete. Null while caching is off, and if there is no cache or no memory for it.
    BaseTaskCache* GetCacheData(TaskID eTaskID, int32_t nKey, const MVRECT& rect, bool& bDirty);

private:
    CTaskProcessorFactory& m_factory;
    const DataCaches m_caches;
    bool m_bEnable = false;
    TaskList m_vecPtrPreTaskInfos;
    MVRECT m_rectPreRegion;
};

// What a task computes before it runs, as a member of its task data: kept by the image's cache or, where that
// gives no entry, here.
template <class Entry>
class CachedData {
public:
    // Lets compute(entry) fill the entry unless its data still holds. Blocks take their index as the key and
    // their input rectangle.
    template <class Compute>
    HRESULT Prepare(const ImageServices* services, int32_t nKey, const MVRECT& rect, Compute compute) {
        bool bDirty = true;
        CDataCacheManager* manager = services ? services->pDataCacheManager : nullptr;
        m_pEntry = manager ? static_cast<Entry*>(manager->GetCacheData(Entry::kTaskID, nKey, rect, bDirty))
                           : nullptr;
        if (!m_pEntry) {
            m_own = std::make_unique<Entry>();
            CHECK_HR(m_own->CreateCache(rect.Width(), rect.Height()));
            m_pEntry = m_own.get();
        }
        if (!bDirty) {
            DbgLog("[DataCache][CacheHit] Get %s!", Entry::kContent);
            return S_OK;
        }
        CHECK_HR(compute(*m_pEntry));
        m_pEntry->bValid = true;
        return S_OK;
    }

    const Entry* operator->() const { return m_pEntry; }
    const Entry& operator*() const { return *m_pEntry; }

private:
    Entry* m_pEntry = nullptr;
    std::unique_ptr<Entry> m_own;
};

}  // namespace pixora
