/*
 * Runs each submitted function on a kept thread and starts a new one only when the free ones are
 * all spoken for. m_lock guards the queue, the threads and m_nFree.
 */
#include "runtime/async_pool.h"

#include <memory>
#include <utility>

namespace pixora {

CAsyncThreadPool::~CAsyncThreadPool() {
    {
        std::lock_guard lock(m_lock);
        m_bQuit = true;
        m_wake.notify_all();
    }
    for (std::thread& thread : m_threads) thread.join();
}

HRESULT CAsyncThreadPool::Submit(std::function<void()> function) {
    std::lock_guard lock(m_lock);
    // With two free threads and two functions queued, a third function needs a thread of its own.
    if (m_submitted.size() == m_nFree) {
        if (!platform::StartThread(m_threads.emplace_back(), [this] { WorkingThread(); })) {
            m_threads.pop_back();
            return E_FAIL;
        }
        ++m_nFree;
    }
    m_submitted.push_back(std::move(function));
    m_wake.notify_one();
    return S_OK;
}

void CAsyncThreadPool::WorkingThread() {
    std::unique_lock lock(m_lock);
    for (;;) {
        m_wake.wait(lock, [this] { return m_bQuit || !m_submitted.empty(); });
        // The queue is looked at before quitting, so functions already taken still run.
        if (m_submitted.empty()) return;
        {
            // The inner scope destroys the function and its captures before the lock is taken
            // again.
            const std::function<void()> function = std::move(m_submitted.front());
            m_submitted.pop_front();
            --m_nFree;
            lock.unlock();
            function();
        }
        lock.lock();
        ++m_nFree;
    }
}

// A forked child has none of these threads. The members are built anew without being destroyed, as
// destroying a joinable std::thread ends the process.
void CAsyncThreadPool::ForgetThreads() {
    std::construct_at(&m_lock);
    std::construct_at(&m_wake);
    std::construct_at(&m_threads);
    m_nFree = 0;
}

}  // namespace pixora
