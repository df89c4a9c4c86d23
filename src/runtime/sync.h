#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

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

// A thread that holds a critical section may enter it again.
using CriticalSectionObj = std::recursive_mutex;

}  // namespace pixora
