#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

namespace pixora::platform {

// Writes an uncompressed TIFF picture of four bytes a pixel: red, green, blue and alpha. Each row is asked
// for once, from top to bottom. False when the file could not be written or would pass 4 GB.
bool WriteTiff(const std::filesystem::path& path, int32_t width, int32_t height,
               const std::function<void(int32_t y, uint8_t* rgba)>& fillRow);

}  // namespace pixora::platform
