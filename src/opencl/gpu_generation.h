// The generation of the machine's Intel graphics processor. OpenCL does not tell it; the driver does.
#pragma once

#include <atomic>
#include <optional>
#include <string_view>

#include "platform/graphics_driver.h"

namespace pixora {

// These two generations share memory with the host at no cost. Never cleared.
inline std::atomic<bool> g_bBroadwellOrSkylake{false};

// A name such as "IGFX_SKYLAKE"; "IGFX_UNKNOWN" without a driver, "INVALID" for an answer that means nothing.
std::string_view GetIntelGPUPlatform(const std::optional<platform::GraphicsDriver>& driver);

// Logs the generation and sets the flag.
void NoteGPUPlatform(std::string_view name);

}  // namespace pixora
