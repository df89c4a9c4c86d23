#pragma once

#include <filesystem>
#include <string>

#include "pixel/pixel_buffer.h"
#include "pixora/result.h"

namespace pixora {

// While debug images are on, writes a buffer of four channels to NAME.jpg in the folder, by default in that
// of the debug images. Whatever its name says, the file is a TIFF picture. It takes the high byte of each
// sample of a buffer whose boundary is 65535, else the low byte. E_FAIL when the file cannot be written.
HRESULT DumpDebugImage(const PixelBuffer& pixelBuffer, std::string name,
                       const std::filesystem::path& folder = {});

}  // namespace pixora
