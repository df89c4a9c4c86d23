// Data that expensive tasks keep from one render of an image to the next.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>

#include "runtime/check.h"
#include "tasks/image_services.h"
#include "tasks/planned_task.h"
#include "tasks/task_table.h"

namespace pixora {

// What a task computed for one key, mostly a block. A derived entry owns its buffers and has
//   static constexpr TaskID kTaskID              whose data it is
//   static constexpr const char* kContent        what the log calls it
//   HRESULT CreateCache(int32_t width, int32_t height)   makes the buffers; those of the right size may stay
struct BaseTaskCache {
    MVRECT rect;          // what the buffers are for
    bool bValid = false;  // the data is complete, and nothing that it was made from has changed

    // False where the data is made without a look at the task's input.
    static constexpr bool kFollowsInput = true;

    // Whether a change of the task's own setting spoils the data. Most data is made from the input alone.
    static bool IsSettingChanged(const CBaseTaskInfo& /*previous*/, const CBaseTaskInfo& /*current*/) {
        return false;
    }

    // False where the data depends on none of the masks and kept objects that its task reads.
    static bool FollowsRevision(const CBaseTaskInfo& /*setting*/) { return true; }
};

// Data that is made from the input and from all that its task's own setting compares. Brush strokes do not
// spoil it: the task draws them on a copy.
struct OwnSettingTaskCache : BaseTaskCache {
    static bool IsSettingChanged(const CBaseTaskInfo& previous, const CBaseTaskInfo& current) {
        return !previous.IsEqual(&current);
    }
    static bool FollowsRevision(const CBaseTaskInfo&) { return false; }
};

// The data of one task. All but GetCacheData is called on the render's thread while no block runs.
class CBaseDataCache {
public:
    virtual ~CBaseDataCache() = default;

    // Forgets what does not hold for the coming render, in which `front` makes the task's input.
    void BeginRun(PlannedTasks front, const PlannedTask& task);

    // The entry of a key with buffers for the rectangle; null: the task has to use memory of its own.
    virtual BaseTaskCache* GetCacheData(int32_t nKey, const MVRECT& rect) = 0;

private:
    virtual bool FollowsInput() const = 0;
    virtual bool IsTaskChanged(const PlannedTask& then, const PlannedTask& now) const = 0;
    virtual void Invalidate() = 0;

    PlannedTasks m_front;
    PlannedTask m_task;
};

// One entry for each key. It holds as long as its rectangle, the tasks before its own, if it follows them,
// and what the entry says of its own task stay the same.
template <class Entry>
class CKeyedDataCache final : public CBaseDataCache {
public:
    BaseTaskCache* GetCacheData(int32_t nKey, const MVRECT& rect) override {
        Entry& entry = Find(nKey);
        if (entry.bValid && entry.rect == rect) return &entry;
        entry.bValid = false;
        entry.rect = rect;
        return FAILED(entry.CreateCache(rect.Width(), rect.Height())) ? nullptr : &entry;
    }

private:
    bool FollowsInput() const override { return Entry::kFollowsInput; }
    bool IsTaskChanged(const PlannedTask& then, const PlannedTask& now) const override {
        return (Entry::FollowsRevision(*now.setting) && then.nRevision != now.nRevision) ||
               Entry::IsSettingChanged(*then.setting, *now.setting);
    }
    void Invalidate() override {
        for (auto& entry : m_entries) entry.second.bValid = false;
    }

    // Blocks ask side by side, each for keys of its own, so an entry that was found needs no lock.
    Entry& Find(int32_t nKey) {
        std::lock_guard lock(m_lock);
        return m_entries[nKey];
    }

    std::mutex m_lock;
    std::map<int32_t, Entry> m_entries;
};

// The caches of one image, each made when a render first holds a task that names it.
class CDataCacheManager {
public:
    // Off, it keeps nothing.
    void SetEnable(bool bEnable);

    void ClearCache() { m_caches.clear(); }
    void ClearCache(TaskID eTaskID) { m_caches.erase(eTaskID); }

    // Gives back the caches of all other tasks.
    void KeepOnly(std::span<const PlannedTask> tasks);

    // Around the blocks of a render that uses the caches, on its thread. No other render sees them.
    void BeginRun(std::span<const PlannedTask> tasks);
    void EndRun() { m_bRunning = false; }

    // The entry of a key, for a block's task. Unless it is valid its data has to be computed, and bValid set
    // once that is complete. Null while caching is off, and if there is no cache or no memory for it.
    BaseTaskCache* GetCacheData(TaskID eTaskID, int32_t nKey, const MVRECT& rect);

private:
    struct Slot {
        TaskRow::MakeCache make = nullptr;
        std::shared_ptr<CBaseDataCache> cache;
    };

    std::map<TaskID, Slot> m_caches;
    bool m_bEnable = false;
    bool m_bRunning = false;
};

// What a task computes before it runs, as a member of its task data: kept by the image's cache or, where that
// gives no entry, here.
template <class Entry>
class CachedData {
public:
    // Lets compute(entry) fill the entry unless its data still holds. Blocks take their index as the key and
    // their input rectangle.
    template <class Compute>
    HRESULT Prepare(ImageServices& services, int32_t nKey, const MVRECT& rect, Compute compute) {
        CDataCacheManager& manager = services.buffer.Get<CDataCacheManager>();
        m_pEntry = static_cast<Entry*>(manager.GetCacheData(Entry::kTaskID, nKey, rect));
        if (!m_pEntry) {
            m_own = std::make_unique<Entry>();
            CHECK_HR(m_own->CreateCache(rect.Width(), rect.Height()));
            m_pEntry = m_own.get();
        }
        if (m_pEntry->bValid) {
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
