#pragma once

#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "pixora/result.h"
#include "platform/threads.h"

namespace pixora {

// A piece of work for a CObservorThread.
class CThreadTask {
public:
    virtual ~CThreadTask() = default;

    virtual HRESULT Run() = 0;

    // Comes once for every task that was pushed: right after Run with its answer, or with E_FAIL when the
    // task will never run. So whoever waits for the task always hears of it.
    virtual void OnComplete(HRESULT hr) = 0;
};

// One thread that runs tasks one at a time, in the order in which they were pushed, and sleeps in between.
class CObservorThread {
public:
    CObservorThread() = default;
    ~CObservorThread() { Stop(); }

    // Starts the thread, unless it runs already.
    HRESULT Run();

    // Tries to start the thread if there is none.
    void Push(std::shared_ptr<CThreadTask> task);

    // Drops all tasks that have not begun.
    void Clear();

    // Ends the thread after the task that it runs and drops the others. It never starts again.
    void Stop();

    // Ties the thread to the processors of the mask; without a thread nothing happens.
    HRESULT SetAffinityMask(uint32_t mask);
    void ResetAffinity();

private:
    HRESULT m_fnInitialize();
    void ThreadLoop();
    void ForgetThread();

    std::mutex m_lock;
    std::condition_variable m_wake;
    std::list<std::shared_ptr<CThreadTask>> m_tasks;  // an empty one takes no memory, so Clear cannot fail
    std::thread m_thread;
    std::optional<platform::Affinity> m_earlierAffinity;  // before the first mask
    bool m_bStopped = false;
    const platform::ForkedChildCall m_inForkedChild{[this] { ForgetThread(); }};
};

}  // namespace pixora
