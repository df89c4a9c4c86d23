#pragma once

#include <sched.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <thread>

namespace pixora::platform {

// Processors this process may use, at least 1.
int32_t ProcessorCount();

// Starts a thread, or leaves `thread` without one and answers false when the system refuses. It may use all
// processors of the process, whatever the starting thread is tied to.
bool StartThread(std::thread& thread, std::function<void()> work);

// For tests: while on, StartThread answers false.
void RefuseThreads(bool on);

// A forked child has none of its parent's threads, and a lock that one of them held stays locked there. So
// whoever owns threads has this as its last member: in each child the function runs before anything else can.
// It only puts fresh members over the old ones, since the end of a thread or condition may wait, and the heap
// may be locked too.
class ForkedChildCall {
public:
    explicit ForkedChildCall(std::function<void()> function);
    ~ForkedChildCall();
    ForkedChildCall(const ForkedChildCall&) = delete;
    ForkedChildCall& operator=(const ForkedChildCall&) = delete;

private:
    static void CallAll();

    const std::function<void()> m_function;
    ForkedChildCall* m_pNext = nullptr;
};

using Affinity = cpu_set_t;

// True when every processor of the mask (bit n: processor n) exists for this process. An empty mask is not
// valid.
bool IsValidAffinityMask(uint32_t mask);

// Ties the thread to the processors of the mask and answers those it was allowed before, nothing on failure.
std::optional<Affinity> SetAffinity(std::thread& thread, uint32_t mask);
void RestoreAffinity(std::thread& thread, const Affinity& earlier);

}  // namespace pixora::platform
