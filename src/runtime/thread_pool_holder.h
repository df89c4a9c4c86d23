#pragma once

#include "runtime/object_holder.h"
#include "runtime/thread_pool.h"

namespace pixora {

inline constinit ObjectHolder<CThreadPool> g_ThreadPoolPtr;

}  // namespace pixora
