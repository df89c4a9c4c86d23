// Part of every companion library: its copy of the runtime works with the engine's threads and switches.
#include "runtime/processor.h"

namespace pixora {

[[gnu::visibility("default")]] void LendWorkers(const WorkerLoan* pLoan) {
    g_pWorkerLoan.store(pLoan, std::memory_order_relaxed);
}

}  // namespace pixora
