#include "runtime/log.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "platform/debug_output.h"

namespace pixora::detail {

void WriteLog(const char* format, ...) {
    // No memory is asked for, as the message may be that there is none.
    constexpr std::string_view kPrefix = "[Pixora] ";
    constexpr int kMessage = 512;  // with its final zero, where the line feed goes
    char line[kPrefix.size() + kMessage];
    char* message = std::ranges::copy(kPrefix, line).out;
    va_list arguments;
    va_start(arguments, format);
    char* end = message + std::clamp(std::vsnprintf(message, kMessage, format, arguments), 0, kMessage - 1);
    va_end(arguments);
    *end = '\n';
    platform::WriteDebugOutput({line, end + 1});
}

}  // namespace pixora::detail
