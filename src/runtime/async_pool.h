#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "pixora/result.h"
#include "platform/threads.h"
#include "runtime/object_holder.h"

namespace pixora {

// Runs functions beside the calling thread, each on a thread of its own. Threads are kept for later ones.
class CAsyncThreadPool {
public:
    CAsyncThreadPool() = default;
    ~CAsyncThreadPool();  // waits until every submitted function has returned

    // Answers at once. After a success the function runs without fail, after a failure it never does. It must
    // not throw, and tells by its own means when it is done.
    HRESULT Submit(std::function<void()> function);

private:
    void WorkingThread();
    void ForgetThreads();

    std::mutex m_lock;
    std::condition_variable m_wake;
    std::deque<std::function<void()>> m_submitted;  // never more than there are free threads
    std::vector<std::thread> m_threads;
    size_t m_nFree = 0;  // threads that run no function
    bool m_bQuit = false;
    const platform::ForkedChildCall m_inForkedChild{[this] { ForgetThreads(); }};
};

inline constinit ObjectHolder<CAsyncThreadPool> g_AsyncThreadPoolPtr;

}  // namespace pixora
