#include "platform/threads.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>
#include <utility>

namespace pixora::platform {
namespace {

std::atomic<bool> s_bRefuse{false};

constinit std::mutex s_forkLock;  // held during each fork, so that the child finds the list whole
constinit ForkedChildCall* s_pFirstCall = nullptr;

// Read once: a mask set on the main thread later must not shrink what the process may use. The thread that
// asks first may be tied to a processor of its own, so those of the main thread count too.
const Affinity& ProcessAffinity() {
    static const Affinity allowed = [] {
        Affinity set;
        CPU_ZERO(&set);
        for (const pid_t thread : {0, getpid()}) {
            Affinity own;
            if (sched_getaffinity(thread, sizeof(own), &own) == 0) CPU_OR(&set, &set, &own);
        }
        if (CPU_COUNT(&set) == 0) CPU_SET(0, &set);
        return set;
    }();
    return allowed;
}

}  // namespace

int32_t ProcessorCount() {
    return std::max(1, CPU_COUNT(&ProcessAffinity()));
}

bool StartThread(std::thread& thread, std::function<void()> work) {
    if (s_bRefuse.load(std::memory_order_relaxed)) return false;
    try {
        thread = std::thread(std::move(work));
        RestoreAffinity(thread, ProcessAffinity());
        return true;
    } catch (const std::exception&) {  // no thread left, or no memory for it
        return false;
    }
}

void RefuseThreads(bool on) {
    s_bRefuse.store(on);
}

ForkedChildCall::ForkedChildCall(std::function<void()> function) : m_function(std::move(function)) {
    [[maybe_unused]] static const int registered =
        pthread_atfork([] { s_forkLock.lock(); }, [] { s_forkLock.unlock(); }, CallAll);
    const std::lock_guard lock(s_forkLock);
    m_pNext = std::exchange(s_pFirstCall, this);
}

ForkedChildCall::~ForkedChildCall() {
    const std::lock_guard lock(s_forkLock);
    ForkedChildCall** ppCall = &s_pFirstCall;
    while (*ppCall != this) ppCall = &(*ppCall)->m_pNext;
    *ppCall = m_pNext;
}

void ForkedChildCall::CallAll() {
    for (const ForkedChildCall* pCall = s_pFirstCall; pCall; pCall = pCall->m_pNext) pCall->m_function();
    s_forkLock.unlock();
}

bool IsValidAffinityMask(uint32_t mask) {
    for (int processor = 0; processor < 32; ++processor) {
        if ((mask >> processor & 1) && !CPU_ISSET(processor, &ProcessAffinity())) return false;
    }
    return mask != 0;
}

std::optional<Affinity> SetAffinity(std::thread& thread, uint32_t mask) {
    Affinity earlier;
    if (pthread_getaffinity_np(thread.native_handle(), sizeof(earlier), &earlier) != 0) return std::nullopt;
    Affinity wanted;
    CPU_ZERO(&wanted);
    for (int processor = 0; processor < 32; ++processor) {
        if (mask >> processor & 1) CPU_SET(processor, &wanted);
    }
    if (pthread_setaffinity_np(thread.native_handle(), sizeof(wanted), &wanted) != 0) return std::nullopt;
    return earlier;
}

void RestoreAffinity(std::thread& thread, const Affinity& earlier) {
    pthread_setaffinity_np(thread.native_handle(), sizeof(earlier), &earlier);
}

}  // namespace pixora::platform
