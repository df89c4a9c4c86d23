#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "pixora/result.h"
#include "platform/threads.h"

namespace pixora {

// A piece of work that a pool's worker runs whole, such as one block of a render.
class ThreadProc {
public:
    virtual ~ThreadProc() = default;
    virtual HRESULT Run() = 0;
};

// A function that is only looked at. It must outlive the call it is handed to.
template <class Argument>
class BorrowedFunction {
public:
    template <class F>
    BorrowedFunction(const F& function)
        : m_pFunction(&function), m_pCall([](const void* f, Argument argument) -> HRESULT {
              return (*static_cast<const F*>(f))(argument);
          }) {}

    HRESULT operator()(Argument argument) const { return m_pCall(m_pFunction, argument); }

private:
    const void* m_pFunction;
    HRESULT (*m_pCall)(const void*, Argument);
};

// Takes the index of a part.
using PartFunction = BorrowedFunction<int32_t>;

// Spreads work over the processors. Any number of threads may use one pool at once; each call returns when
// its own parts are done. Workers are started when first needed and then kept.
class CThreadPool {
public:
    CThreadPool();
    ~CThreadPool() { m_fnStopAllThread(); }
    CThreadPool(const CThreadPool&) = delete;
    CThreadPool& operator=(const CThreadPool&) = delete;

    // Calls part(0) to part(count - 1), all of them even if one fails. Answers the failure with the lowest
    // index, without a failure the answer of the last index. The calling thread helps, except while an
    // affinity mask ties the work to the workers. A worker always helps: parts may have parts of their own.
    HRESULT Run(int32_t count, PartFunction part);

    // Runs the jobs on workers only, so that each finds the services of a thread no engine object is bound
    // to.
    HRESULT Execute(std::span<ThreadProc* const> jobs);

    // Disabled, all work runs in order on the calling thread, and the first failing job drops the remaining
    // ones.
    void SetEnable(bool enable) { m_bEnabled.store(enable, std::memory_order_relaxed); }
    bool IsEnabled() const { return m_bEnabled.load(std::memory_order_relaxed); }

    // How many workers one run may use.
    int32_t WorkerCount() const { return m_nCount.load(std::memory_order_relaxed); }
    HRESULT SetMaxCount(int32_t count);  // lowers the worker count; anything else is E_FAIL
    void m_fnGetCoreCount();             // back to one worker a processor

    // Ties all workers, living and future, to the processors of the mask.
    HRESULT SetAffinityMask(uint32_t mask);
    void ResetAffinity();

    // Ends all workers. Work that comes later runs on its calling thread.
    void m_fnStopAllThread();

private:
    struct Worker {
        std::thread thread;
        std::optional<platform::Affinity> earlier;  // before the first mask
    };
    struct Batch;

    HRESULT RunBatch(int32_t count, PartFunction part, bool callerHelps);
    int32_t StartWorkers(int32_t count);
    bool ApplyMask(Worker& worker);
    void Open(Batch& batch, int32_t seats);
    void Close(Batch& batch);
    void Work();
    void ForgetWorkers();

    std::atomic<bool> m_bEnabled{true};
    std::atomic<int32_t> m_nCount{0};
    std::atomic<uint32_t> m_nAffinityMask{0};

    std::mutex m_lock;                     // guards all below; m_pOpen is also watched without it
    std::atomic<Batch*> m_pOpen{nullptr};  // batches that a worker may still join
    std::vector<Worker> m_workers;
    int32_t m_nSleeping = 0;
    bool m_bStopped = false;
    std::condition_variable m_wake;
    std::condition_variable m_done;
    const platform::ForkedChildCall m_inForkedChild{[this] { ForgetWorkers(); }};
};

}  // namespace pixora
