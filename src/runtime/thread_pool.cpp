/*
 * Runs numbered parts of a job on worker threads that are started on demand and kept for later
 * runs. A run puts a Batch on its own stack, links it into the list of open batches, and waits
 * until all parts are claimed and no worker is inside. Workers join the first open batch, claim
 * indices from its shared counter, then spin for a while and sleep when nothing is open. The list,
 * the seats and the sleeper count change under m_lock, while parts run without it.
 */
#include "runtime/thread_pool.h"

#include <immintrin.h>

#include <algorithm>
#include <memory>

#include "runtime/check.h"
#include "runtime/guarded.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

// Parts of a millisecond follow each other within microseconds, while waking a thread takes about fifty of
// them. So whoever waits looks around this many times before it sleeps.
constexpr int kSpins = 2000;

// Set once at the start of each worker and null on other threads. RunBatch uses it to notice a
// part that starts parts of its own.
thread_local CThreadPool* t_pOfThisWorker = nullptr;

template <class Condition>
bool SpinUntil(Condition condition) {
    for (int i = 0; i < kSpins; ++i) {
        if (condition()) return true;
        _mm_pause();
    }
    return false;
}

}  // namespace

// The parts of one call. It lives on the caller's stack until no worker is left in it.
struct CThreadPool::Batch {
    Batch(int32_t count, PartFunction part) : nCount(count), part(part) {}

    // Each thread claims the next index until they run out. Every thread that leaves has added one
    // too many, so three parts shared by two threads leave the counter at 5.
    void TakeParts() {
        for (int32_t index; (index = nNext.fetch_add(1, std::memory_order_relaxed)) < nCount;) {
            const HRESULT hr = LOG_HR(Guarded([&] { return part(index); }));
            if (FAILED(hr)) NoteFailure(index, hr);
            // Only the thread with the last index writes this, and it is read once no worker is
            // inside. A run without failures thus answers the code of its last part.
            if (index == nCount - 1) last = hr;
        }
    }

    // Index and code in one word, so that the smallest word is the failure with the lowest index.
    void NoteFailure(int32_t index, HRESULT hr) {
        // Index 2 with code 80004005 gives 0x0000000280004005, below any failure of index 3.
        // Without the cast to unsigned, the sign of the code would spill into the index.
        const uint64_t failure = static_cast<uint64_t>(index) << 32 | static_cast<uint32_t>(hr);
        uint64_t lowest = nFailure.load(std::memory_order_relaxed);
        while (failure < lowest &&
               !nFailure.compare_exchange_weak(lowest, failure, std::memory_order_relaxed)) {
        }
    }

    HRESULT Result() const {
        const uint64_t failure = nFailure.load(std::memory_order_relaxed);
        return failure == kNoFailure ? last : MakeResult(static_cast<uint32_t>(failure));
    }

    static constexpr uint64_t kNoFailure = ~uint64_t{0};
    const int32_t nCount;
    const PartFunction part;
    std::atomic<int32_t> nNext{0};
    std::atomic<uint64_t> nFailure{kNoFailure};
    HRESULT last = S_OK;

    // Changed under the pool's lock only.
    int32_t nSeats = 0;                // workers that may still join
    std::atomic<int32_t> nWorking{0};  // workers inside
    Batch* pNext = nullptr;
};

CThreadPool::CThreadPool() {
    m_fnGetCoreCount();
    DbgLog("[CThreadPool] physical core count: (%d)", WorkerCount());
}

CThreadPool* PoolOfThisWorker() {
    return t_pOfThisWorker;
}

HRESULT CThreadPool::Run(int32_t count, PartFunction part) {
    // The mask applies to workers only, so while one is set the caller leaves the parts to them.
    return RunBatch(count, part, m_nAffinityMask.load(std::memory_order_relaxed) == 0);
}

HRESULT CThreadPool::Execute(std::span<ThreadProc* const> jobs) {
    // With the pool disabled, the jobs run in order and stop at the first failure. On the pool,
    // the rest still run after a failure, and the lowest failing index decides the code.
    if (!IsEnabled()) {
        HRESULT hr = S_OK;
        for (ThreadProc* job : jobs) {
            hr = LOG_HR(Guarded([&] { return job->Run(); }));
            if (FAILED(hr)) break;
        }
        return hr;
    }
    return RunBatch(
        static_cast<int32_t>(jobs.size()), [jobs](int32_t index) { return jobs[index]->Run(); }, false);
}

HRESULT CThreadPool::RunBatch(int32_t count, PartFunction part, bool callerHelps) {
    // A worker of this pool must help with its own batch: if all workers merely waited for inner
    // batches, nobody would be left to run them.
    callerHelps = callerHelps || t_pOfThisWorker == this;
    Batch batch(count, part);
    const int32_t threads = IsEnabled() ? std::min(count, WorkerCount()) : 0;
    // The caller counts as one of the threads: 100 parts with a worker count of 8 need 7 workers
    // if it helps, otherwise 8. A single part with a helping caller needs none and runs right
    // here.
    int32_t workers = callerHelps ? threads - 1 : threads;
    if (workers > 0) {
        std::lock_guard lock(m_lock);
        workers = StartWorkers(workers);
        if (workers > 0) Open(batch, workers);
    }
    if (workers <= 0) {
        batch.TakeParts();
        return batch.Result();
    }
    if (callerHelps) {
        batch.TakeParts();
        std::lock_guard lock(m_lock);
        Close(batch);
    }
    // A worker leaves under the lock, so the batch may go only once the lock was held with nobody inside.
    const auto finished = [&] {
        return batch.nWorking.load(std::memory_order_acquire) == 0 &&
               batch.nNext.load(std::memory_order_relaxed) >= count;
    };
    SpinUntil(finished);
    std::unique_lock lock(m_lock);
    m_done.wait(lock, finished);
    // Needed when seats are still free, or the list would keep a pointer into this stack frame.
    Close(batch);
    return batch.Result();
}

// Answers how many workers there are, at most `count`. A refused thread is tried again at the next run.
int32_t CThreadPool::StartWorkers(int32_t count) {
    if (m_bStopped) return 0;
    while (static_cast<int32_t>(m_workers.size()) < count) {
        Worker& worker = m_workers.emplace_back();
        if (!platform::StartThread(worker.thread, [this] { Work(); })) {
            m_workers.pop_back();
            break;
        }
        ApplyMask(worker);
    }
    return std::min(count, static_cast<int32_t>(m_workers.size()));
}

void CThreadPool::Open(Batch& batch, int32_t seats) {
    batch.nSeats = seats;
    if (Batch* last = m_pOpen.load(std::memory_order_relaxed)) {
        while (last->pNext) last = last->pNext;
        last->pNext = &batch;
    } else {
        m_pOpen.store(&batch, std::memory_order_relaxed);
    }
    // With 5 asleep, 3 seats wake three workers and 7 seats wake all. Workers still spinning find
    // the batch by themselves.
    if (seats >= m_nSleeping) {
        if (m_nSleeping > 0) m_wake.notify_all();
    } else {
        for (int32_t i = 0; i < seats; ++i) m_wake.notify_one();
    }
}

// Takes the batch out of the open ones if it still stands there.
void CThreadPool::Close(Batch& batch) {
    // No seats means that the batch is already out of the list, so the walk below always meets it.
    if (batch.nSeats == 0) return;
    batch.nSeats = 0;
    Batch* open = m_pOpen.load(std::memory_order_relaxed);
    if (open == &batch) {
        m_pOpen.store(batch.pNext, std::memory_order_relaxed);
        return;
    }
    while (open->pNext != &batch) open = open->pNext;
    open->pNext = batch.pNext;
}

void CThreadPool::Work() {
    t_pOfThisWorker = this;
    std::unique_lock lock(m_lock);
    for (;;) {
        if (Batch* batch = m_pOpen.load(std::memory_order_relaxed)) {
            // Counted before the lock is released, so the caller cannot see the batch empty while
            // this worker is on its way in.
            batch->nWorking.fetch_add(1, std::memory_order_relaxed);
            if (batch->nSeats == 1) {
                Close(*batch);
            } else {
                --batch->nSeats;
            }
            lock.unlock();
            batch->TakeParts();
            lock.lock();
            // The release pairs with the acquire in RunBatch, so the caller sees what the parts
            // wrote.
            if (batch->nWorking.fetch_sub(1, std::memory_order_release) == 1) m_done.notify_all();
            continue;
        }
        // Looked at only when no batch is open, so batches already open are still served after a
        // stop.
        if (m_bStopped) {
            DbgLog("[CCoworkerThread::WorkingThread] Thread end");
            return;
        }
        lock.unlock();
        // Give up the lock while looking: eight workers that queue for it would hold up the caller.
        const bool open =
            SpinUntil([&] { return m_pOpen.load(std::memory_order_relaxed) && lock.try_lock(); });
        // The successful condition has taken the lock, which the top of the loop expects to be
        // held.
        if (open) continue;
        lock.lock();
        ++m_nSleeping;
        m_wake.wait(lock, [this] { return m_bStopped || m_pOpen.load(std::memory_order_relaxed); });
        --m_nSleeping;
    }
}

HRESULT CThreadPool::SetMaxCount(int32_t count) {
    // Asking for the present count fails too: with 8, only 1 to 7 are accepted.
    if (count < 1 || count >= WorkerCount()) return E_FAIL;
    m_nCount.store(count, std::memory_order_relaxed);
    return S_OK;
}

void CThreadPool::m_fnGetCoreCount() {
    m_nCount.store(platform::ProcessorCount(), std::memory_order_relaxed);
}

bool CThreadPool::ApplyMask(Worker& worker) {
    const uint32_t mask = m_nAffinityMask.load(std::memory_order_relaxed);
    if (mask == 0) return true;
    const auto earlier = platform::SetAffinity(worker.thread, mask);
    // Only the first affinity is kept, so a second mask does not replace what ResetAffinity must
    // restore.
    if (earlier && !worker.earlier) worker.earlier = earlier;
    return earlier.has_value();
}

HRESULT CThreadPool::SetAffinityMask(uint32_t mask) {
    if (!platform::IsValidAffinityMask(mask)) return E_INVALIDARG;
    {
        std::lock_guard lock(m_lock);
        m_nAffinityMask.store(mask, std::memory_order_relaxed);
        if (std::ranges::all_of(m_workers, [this](Worker& worker) { return ApplyMask(worker); })) return S_OK;
    }
    // Undoes the workers already changed. It takes m_lock itself, so it comes after the block.
    ResetAffinity();
    return E_FAIL;
}

void CThreadPool::ResetAffinity() {
    std::lock_guard lock(m_lock);
    m_nAffinityMask.store(0, std::memory_order_relaxed);
    for (Worker& worker : m_workers) {
        if (worker.earlier) platform::RestoreAffinity(worker.thread, *worker.earlier);
        worker.earlier.reset();
    }
}

void CThreadPool::m_fnStopAllThread() {
    std::vector<Worker> workers;
    {
        std::lock_guard lock(m_lock);
        m_bStopped = true;
        workers.swap(m_workers);
        m_wake.notify_all();
    }
    // Joined without the lock, which the workers need to finish. Later runs get no workers and do
    // their parts on the calling thread.
    for (Worker& worker : workers) worker.thread.join();
}

void CThreadPool::ForgetWorkers() {
    // Builds new members over the old ones without destroying them, so no old thread is joined and
    // no old lock is waited for. No other thread may be using the pool at this point.
    std::construct_at(&m_lock);
    m_pOpen = nullptr;
    std::construct_at(&m_workers);
    m_nSleeping = 0;
    std::construct_at(&m_wake);
    std::construct_at(&m_done);
}

}  // namespace pixora
