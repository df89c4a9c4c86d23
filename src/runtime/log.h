#pragma once

#include <atomic>
#include <cstdint>

namespace pixora {

// Any value but 0 switches the log on for the whole process.
inline std::atomic<int32_t> s_lDumpDebugMsg{0};

namespace detail {
[[gnu::format(printf, 1, 2), gnu::cold]] void WriteLog(const char* format, ...);
}

// One line on the debugger output, cut to 511 characters of message. Costs one test while the log is off: the
// arguments are not even evaluated.
#define DbgLog(...)                                                                 \
    do {                                                                            \
        if (::pixora::s_lDumpDebugMsg.load(std::memory_order_relaxed)) [[unlikely]] \
            ::pixora::detail::WriteLog(__VA_ARGS__);                                \
    } while (0)

}  // namespace pixora
