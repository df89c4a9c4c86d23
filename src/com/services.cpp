/*
 * Applies one operation for an owner to five process-wide holders, so that its services are
 * acquired, bound or released together. Two hooks set up during static initialisation cover the
 * rest: a forked child renews the holders' locks, and process exit destroys the services in a
 * fixed order.
 */
#include "com/services.h"

#include <cstdlib>
#include <new>

#include "bridges/draxil_loader.h"
#include "bridges/orvin_loader.h"
#include "bridges/velmor_adapter.h"
#include "platform/threads.h"
#include "runtime/async_pool.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

template <class Action>
void ForEachHolder(Action action) {
    action(g_ThreadPoolPtr);
    action(g_AsyncThreadPoolPtr);
    action(g_DraxilLoaderPtr);
    action(g_OrvinLoaderPtr);
    action(g_VelmorLoaderPtr);
}

// The only place that ends process-wide objects. A service may use those further down until its own end.
void TearDown() {
    g_AsyncThreadPoolPtr.Destroy();
    g_ThreadPoolPtr.Destroy();
    g_VelmorLoaderPtr.Destroy();
    g_OrvinLoaderPtr.Destroy();
    g_DraxilLoaderPtr.Destroy();
}

// A lock that another thread holds during the fork would stay locked in the child, where that
// thread does not exist.
const platform::ForkedChildCall s_inForkedChild{
    [] { ForEachHolder([](auto& holder) { holder.RenewLock(); }); }};
[[maybe_unused]] const int s_nRegistered = std::atexit(TearDown);

}  // namespace

void AcquireServices(int64_t owner) try {
    ForEachHolder([owner](auto& holder) { holder.Acquire(owner); });
} catch (...) {
    // If the third holder throws, this also reaches the last two, which never acquired for this
    // owner.
    ReleaseServices(owner);
    throw;
}

void BindServices(int64_t owner) noexcept try {
    ForEachHolder([owner](auto& holder) { holder.Bind(owner); });
} catch (const std::bad_alloc&) {
}

void ReleaseServices(int64_t owner) {
    ForEachHolder([owner](auto& holder) { holder.Release(owner); });
}

}  // namespace pixora
