// Part of every companion library: its copy of the runtime works with the engine's threads and switches, and
// keeps pages only as long as the engine does.
#include "platform/pages.h"
#include "runtime/processor.h"

namespace pixora {

[[gnu::visibility("default")]] void LendWorkers(const WorkerLoan* pLoan) {
    g_pWorkerLoan.store(pLoan, std::memory_order_relaxed);
}

[[gnu::visibility("default")]] void ReleaseKeptMemory() {
    const platform::PageKeeper last;
}

}  // namespace pixora
