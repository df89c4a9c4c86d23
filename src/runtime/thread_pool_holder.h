#pragma once

#include "runtime/object_holder.h"
#include "runtime/thread_pool.h"

namespace pixora {

inline constinit ObjectHolder<CThreadPool> g_ThreadPoolPtr;

// The pool that the calling thread is a worker of; null for all other threads.
CThreadPool* PoolOfThisWorker();

}  // namespace pixora
