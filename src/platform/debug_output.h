#pragma once

#include <string_view>

namespace pixora::platform {

// Writes the line to standard error as it stands, in one piece, so that lines of several threads never mix.
void WriteDebugOutput(std::string_view line);

}  // namespace pixora::platform
