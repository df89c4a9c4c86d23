#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace pixora {

// Names a thread for as long as the process runs; a number is never given to a second thread.
using ThreadKey = uint64_t;
ThreadKey CurrentThreadKey();

// Told of the end of each thread that named it to NotifyAtThreadEnd.
class ThreadEndListener {
public:
    // Forgets all that belongs to the thread: 0, or -1 when it had no instance of its own.
    virtual int32_t EraseKey(ThreadKey key) = 0;

protected:
    constexpr ThreadEndListener() = default;
    ~ThreadEndListener() = default;
};

// Has the listener told when the calling thread ends, unless it is ending already. The listener must live as
// long as the process.
void NotifyAtThreadEnd(ThreadEndListener* listener);

// How code deep inside an engine finds its instance of a service. A host thread bound to an engine object
// gets that object's instance, every other thread one of its own, made on demand. Holders are
// constant-initialised and have no destructor, so the module alone decides with Destroy() in which order
// services go.
template <class T>
class ObjectHolder final : public ThreadEndListener {
public:
    using Owner = int64_t;
    using Instance = std::shared_ptr<T>;

    constexpr ObjectHolder() = default;

    // The calling thread's instance; empty after Destroy().
    Instance Get() {
        const ThreadKey key = CurrentThreadKey();
        std::vector<Instance> evicted;  // destroyed after the lock is given back
        std::lock_guard lock(m_lock);
        if (m_bDestroyed) return {};
        if (const auto* binding = Find(m_tables->bindings, key)) {
            const auto* owned = Find(m_tables->owned, binding->second);
            return owned ? owned->second : Instance{};
        }
        if (auto* entry = FindThread(key)) {
            if (entry->nUses < kMostUses) ++entry->nUses;
            return entry->instance;
        }
        Instance instance = std::make_shared<T>();
        NotifyAtThreadEnd(this);
        if (m_tables->threads.size() + 1 >= kMaximumAmount) evicted = Evict();
        m_tables->threads.push_back({key, 1, instance});
        return instance;
    }

    // The owner's instance. Making it binds the calling thread to the owner.
    Instance Acquire(Owner owner) {
        std::lock_guard lock(m_lock);
        if (const auto* owned = Find(m_tables->owned, owner)) return owned->second;
        Instance instance = std::make_shared<T>();
        m_tables->owned.emplace_back(owner, instance);
        BindLocked(owner);
        return instance;
    }

    void Bind(Owner owner) {
        std::lock_guard lock(m_lock);
        BindLocked(owner);
    }

    // Takes the owner's instance and all bindings to it out of the holder.
    Instance Release(Owner owner) {
        std::lock_guard lock(m_lock);
        std::erase_if(m_tables->bindings, [&](const auto& binding) { return binding.second == owner; });
        Instance instance;
        if (auto* owned = Find(m_tables->owned, owner)) {
            instance = std::move(owned->second);
            std::erase_if(m_tables->owned, [&](const auto& entry) { return entry.first == owner; });
        }
        return instance;
    }

    bool GetByOwner(Owner owner, Instance& instance) {
        std::lock_guard lock(m_lock);
        const auto* owned = Find(m_tables->owned, owner);
        if (owned) instance = owned->second;
        return owned != nullptr;
    }

    int32_t EraseKey(ThreadKey key) override {
        Instance ended;  // destroyed after the lock is given back
        std::lock_guard lock(m_lock);
        std::erase_if(m_tables->bindings, [&](const auto& binding) { return binding.first == key; });
        auto* entry = FindThread(key);
        if (!entry) return -1;
        ended = std::move(entry->instance);
        m_tables->threads.erase(m_tables->threads.begin() + (entry - m_tables->threads.data()));
        return 0;
    }

    // Drops all instances at module exit.
    void Destroy() {
        Tables tables;  // destroyed after the lock is given back
        std::lock_guard lock(m_lock);
        m_bDestroyed = true;
        std::swap(tables, *m_tables);
    }

    // For a forked child, which lacks the thread that may have held the lock.
    void RenewLock() { std::construct_at(&m_lock); }

    size_t ThreadInstances() {
        std::lock_guard lock(m_lock);
        return m_tables->threads.size();
    }

private:
    static constexpr size_t kMaximumAmount = 32;
    static constexpr size_t kEvictionAmount = 16;
    static constexpr int32_t kMostUses = 65535;

    struct ThreadEntry {
        ThreadKey key;
        int32_t nUses;
        Instance instance;
    };
    struct Tables {
        std::vector<ThreadEntry> threads;
        std::vector<std::pair<Owner, Instance>> owned;
        std::vector<std::pair<ThreadKey, Owner>> bindings;
    };
    // Made on first use and never destroyed: a thread may still ask while the process exits.
    struct Lasting {
        Tables& operator*() {
            if (!pTables) pTables = new Tables;
            return *pTables;
        }
        Tables* operator->() { return &**this; }
        Tables* pTables = nullptr;
    };

    template <class Pairs, class Key>
    static auto* Find(Pairs& pairs, const Key& key) {
        const auto found = std::ranges::find(pairs, key, [](const auto& pair) { return pair.first; });
        return found == pairs.end() ? nullptr : &*found;
    }

    ThreadEntry* FindThread(ThreadKey key) {
        const auto found = std::ranges::find(m_tables->threads, key, &ThreadEntry::key);
        return found == m_tables->threads.end() ? nullptr : &*found;
    }

    void BindLocked(Owner owner) {
        const ThreadKey key = CurrentThreadKey();
        if (auto* binding = Find(m_tables->bindings, key)) {
            binding->second = owner;
            return;
        }
        NotifyAtThreadEnd(this);
        m_tables->bindings.emplace_back(key, owner);
    }

    // Takes out the least-used entries, the older thread first among equals, and halves the counts of the
    // rest.
    std::vector<Instance> Evict() {
        auto& threads = m_tables->threads;
        std::ranges::sort(threads, {},
                          [](const ThreadEntry& entry) { return std::pair(entry.nUses, entry.key); });
        std::vector<Instance> evicted;
        for (size_t i = 0; i < kEvictionAmount; ++i) evicted.push_back(std::move(threads[i].instance));
        threads.erase(threads.begin(), threads.begin() + kEvictionAmount);
        for (ThreadEntry& entry : threads) entry.nUses /= 2;
        return evicted;
    }

    std::mutex m_lock;
    bool m_bDestroyed = false;
    Lasting m_tables;
};

}  // namespace pixora
