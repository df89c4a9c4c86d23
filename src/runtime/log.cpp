#include "runtime/log.h"

#include <cstdarg>
#include <cstdio>
#include <string>

#include "platform/debug_output.h"

namespace pixora::detail {

void WriteLog(const char* format, ...) {
    char message[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);
    platform::WriteDebugOutput(std::string("[Pixora] ") + message + "\n");
}

}  // namespace pixora::detail
