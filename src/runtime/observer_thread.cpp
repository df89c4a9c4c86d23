/*
 * Queues tasks under one lock and runs them on a thread that Run or Push starts on demand.
 * ThreadLoop takes them from the front; Stop sets the flag that ends the loop and bars a new
 * start, then Clear fails what is left. OnComplete is called with the lock released, so a task may
 * push another from there.
 */
#include "runtime/observer_thread.h"

#include <utility>

#include "runtime/check.h"
#include "runtime/guarded.h"

namespace pixora {

HRESULT CObservorThread::Run() {
    std::lock_guard lock(m_lock);
    CHECK_HR(m_fnInitialize());
    return S_OK;
}

HRESULT CObservorThread::m_fnInitialize() {
    if (m_bStopped) return E_FAIL;
    if (m_thread.joinable()) return S_OK;
    return platform::StartThread(m_thread, [this] { ThreadLoop(); }) ? S_OK : E_FAIL;
}

void CObservorThread::Push(std::shared_ptr<CThreadTask> task) {
    {
        std::lock_guard lock(m_lock);
        // Starting and queuing share one lock, so a concurrent Stop either finds the task in the
        // list or has already barred it.
        if (SUCCEEDED(LOG_HR(m_fnInitialize()))) {
            m_tasks.push_back(std::move(task));
            m_wake.notify_one();
            return;
        }
    }
    task->OnComplete(E_FAIL);
}

void CObservorThread::Clear() {
    std::list<std::shared_ptr<CThreadTask>> dropped;
    {
        std::lock_guard lock(m_lock);
        dropped.swap(m_tasks);
    }
    for (const auto& task : dropped) task->OnComplete(E_FAIL);
}

void CObservorThread::Stop() {
    std::thread thread;
    {
        std::lock_guard lock(m_lock);
        m_bStopped = true;
        // The join must not hold the lock, since ThreadLoop needs it to see the flag and return.
        thread.swap(m_thread);
        m_wake.notify_one();
    }
    if (thread.joinable()) thread.join();
    Clear();
}

void CObservorThread::ForgetThread() {
    // New objects replace the old ones without their destructors, since destroying a joinable
    // std::thread would end the process.
    std::construct_at(&m_lock);
    std::construct_at(&m_wake);
    std::construct_at(&m_thread);
}

void CObservorThread::ThreadLoop() {
    std::unique_lock lock(m_lock);
    for (;;) {
        m_wake.wait(lock, [this] { return m_bStopped || !m_tasks.empty(); });
        if (m_bStopped) return;
        {
            // The inner scope lets go of the task before the lock is taken again, so a destructor
            // that runs here does not hold it.
            const std::shared_ptr<CThreadTask> task = std::move(m_tasks.front());
            m_tasks.pop_front();
            lock.unlock();
            task->OnComplete(Guarded([&] { return task->Run(); }));
        }
        lock.lock();
    }
}

HRESULT CObservorThread::SetAffinityMask(uint32_t mask) {
    std::lock_guard lock(m_lock);
    if (!m_thread.joinable()) return S_OK;
    if (!platform::IsValidAffinityMask(mask)) return E_INVALIDARG;
    const auto earlier = platform::SetAffinity(m_thread, mask);
    if (!earlier) return E_FAIL;
    if (!m_earlierAffinity) m_earlierAffinity = earlier;
    return S_OK;
}

void CObservorThread::ResetAffinity() {
    std::lock_guard lock(m_lock);
    if (m_thread.joinable() && m_earlierAffinity) platform::RestoreAffinity(m_thread, *m_earlierAffinity);
}

}  // namespace pixora
