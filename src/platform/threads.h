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

using Affinity = cpu_set_t;

// True when every processor of the mask (bit n: processor n) exists for this process. An empty mask is not
// valid.
bool IsValidAffinityMask(uint32_t mask);

// Ties the thread to the processors of the mask and answers those it was allowed before, nothing on failure.
std::optional<Affinity> SetAffinity(std::thread& thread, uint32_t mask);
void RestoreAffinity(std::thread& thread, const Affinity& earlier);

}  // namespace pixora::platform
