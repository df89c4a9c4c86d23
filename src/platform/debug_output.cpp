/*
 * Writes a line to standard error, trying again while signals interrupt the call.
 */
#include "platform/debug_output.h"

#include <unistd.h>

#include <cerrno>

namespace pixora::platform {

void WriteDebugOutput(std::string_view line) {
    // Callers may still need the errno of an earlier failure.
    const int earlier = errno;
    while (write(STDERR_FILENO, line.data(), line.size()) < 0 && errno == EINTR) {
    }
    errno = earlier;
}

}  // namespace pixora::platform
