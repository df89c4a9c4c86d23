#pragma once

#include <atomic>

#include "runtime/object_holder.h"

namespace pixora {

// What one engine object is set to do while it runs. A thread that no engine object is bound to has OpenCL
// off.
struct RetouchConfig {
    std::atomic<bool> bEnableOCL{false};
};

inline constinit ObjectHolder<RetouchConfig> g_RetouchConfigPtr;

}  // namespace pixora
