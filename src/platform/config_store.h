// The engine's stored settings: registry keys and values, kept in one text file in registry-export form that
// people may edit. The file is the one named by PIXORA_REGISTRY, else pixora/registry.reg in the user's
// configuration folder. A missing file is an empty store.
//
// A key is its full path, such as HKEY_LOCAL_MACHINE\SOFTWARE\Name; a final backslash does not count. The
// value name "" stands for the key's default value. Names ignore the case of ASCII letters.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "pixora/result.h"

namespace pixora::platform {

// Nothing when the value is missing or of another type.
std::optional<int32_t> ReadConfigNumber(std::string_view key, std::string_view name);
std::optional<std::string> ReadConfigText(std::string_view key, std::string_view name);

// Each change replaces the file as a whole and keeps all other lines, also when several processes write at
// once. Names and texts that hold a line end or a zero are refused with E_INVALIDARG, as the file cannot hold
// them; 0x80070005 says that the file may not be written, 0x8007001D that writing it failed.
HRESULT WriteConfigText(std::string_view key, std::string_view name, std::string_view text);

// Deletes the key with its values and all keys below it; a missing key is a success.
HRESULT DeleteConfigKey(std::string_view key);

}  // namespace pixora::platform
