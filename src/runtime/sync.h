#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace pixora {

// A manual-reset event: once set it lets every waiter through until it is reset.
class CSyncEvent {
public:
    explicit CSyncEvent(bool set = false) : m_bSet(set) {}

    void Set() {
        std::lock_guard lock(m_mutex);
        m_bSet = true;
        m_changed.notify_all();
    }
    void Reset() {
        std::lock_guard lock(m_mutex);
        m_bSet = false;
    }
    // Answers whether the event was set in time; 0 milliseconds wait without limit.
    bool Wait(uint32_t milliseconds = 0) {
        std::unique_lock lock(m_mutex);
        const auto set = [this] { return m_bSet; };
        if (milliseconds) return m_changed.wait_for(lock, std::chrono::milliseconds(milliseconds), set);
        m_changed.wait(lock, set);
        return true;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_bSet;
};

// A lock that goes to the threads in the order in which they asked for it, and which its holder may take
// again. A std::mutex goes to whoever runs: a thread that renders one preview after another would keep a
// window waiting for seconds. Without a condition variable, it can end in a forked child whose parent's
// threads waited for it.
class CriticalSectionObj {
public:
    CriticalSectionObj() = default;
    CriticalSectionObj(const CriticalSectionObj&) = delete;

    void lock() {
        const std::thread::id self = std::this_thread::get_id();
        if (m_owner != self) {
            const uint32_t nTurn = m_nNextTurn++;
            for (uint32_t nNow; (nNow = m_nTurn) != nTurn;) m_nTurn.wait(nNow);
            m_owner = self;
        }
        ++m_nDepth;
    }
    void unlock() {
        if (--m_nDepth > 0) return;
        m_owner = std::thread::id();
        ++m_nTurn;
        m_nTurn.notify_all();
    }

private:
    std::atomic<std::thread::id> m_owner;
    int32_t m_nDepth = 0;  // how often the owner has taken it
    std::atomic<uint32_t> m_nTurn = 0, m_nNextTurn = 0;
};

}  // namespace pixora
