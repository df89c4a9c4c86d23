/*
 * Turns 16-bit BGRA rows into 8-bit RGBA ones and hands them to the TIFF writer through a
 * callback, so no converted copy of the picture is made here. The switch is looked at first: while
 * it is off, even a buffer that would be refused gives S_OK. A lock lets one picture be written at
 * a time.
 */
#include "pixel/debug_image.h"

#include <algorithm>
#include <mutex>

#include "platform/module.h"
#include "platform/tiff.h"
#include "runtime/debug_image_switch.h"
#include "runtime/guarded.h"

namespace pixora {
namespace {

std::filesystem::path DefaultFolder() {
    const std::string path = s_wszDebugImagePath.Get();
    return path.empty() ? platform::g_ModuleDirectory : path;
}

}  // namespace

HRESULT DumpDebugImage(const PixelBuffer& pixelBuffer, std::string name,
                       const std::filesystem::path& folder) {
    if (!s_lEnableDebugImage || name.empty()) return S_OK;
    if (!pixelBuffer.pBuffer || pixelBuffer.nChannel != 4) return E_INVALIDARG;
    return Guarded([&] {
        // A name such as a/b stays one file instead of asking for a folder a.
        std::ranges::replace_if(name, [](char c) { return c == '/' || c == '\\'; }, '_');
        const std::filesystem::path path = (folder.empty() ? DefaultFolder() : folder) / (name + ".jpg");
        // 0x9ABC becomes 0x9A with the shift of 8 and 0xBC without, since the cast keeps the low
        // byte.
        const int shift = pixelBuffer.nChannelBoundary == 65535 ? 8 : 0;
        const auto fillRow = [&](int32_t y, uint8_t* rgba) {
            const uint16_t* bgra = pixelBuffer.Row(y);
            for (int32_t x = 0; x < pixelBuffer.nWidth; ++x, bgra += 4, rgba += 4) {
                for (const int c : {0, 1, 2, 3})
                    rgba[c] = static_cast<uint8_t>(bgra[c < 3 ? 2 - c : 3] >> shift);
            }
        };
        // Blocks of one render dump under the same name at the same time.
        static std::mutex s_lock;
        std::lock_guard lock(s_lock);
        return platform::WriteTiff(path, pixelBuffer.nWidth, pixelBuffer.nHeight, fillRow) ? S_OK : E_FAIL;
    });
}

}  // namespace pixora
