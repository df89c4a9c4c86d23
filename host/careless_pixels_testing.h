/*
 * Makes noisy picture buffers for the tests, either as one block or with a block for each row. The
 * constructor draws the padding, the seed and, for deep formats, the colour space from the
 * Spoiler. Block and Chunk hand out views into that memory, so the Pixels object has to outlive
 * them.
 */
#pragma once

#include <algorithm>
#include <random>
#include <vector>

#include "pixel/pixel_buffer.h"
#include "spoiler_testing.h"

namespace pixora::host {

inline int32_t BytesPerPixel(PixelFormat format) {
    return PixelLayoutOf(format).BytesPerPixel();
}

// Pixels of the host, full of noise. Nothing lies around them: a sanitizer sees the first byte too many.
class Pixels {
public:
    Pixels(Spoiler& dice, int32_t width, int32_t height, PixelFormat format, bool apart) : rowsApart(apart) {
        const bool deep = PixelLayoutOf(format).nSampleBytes == 2;
        layout = {.nWidth = width,
                  .nHeight = height,
                  .nStride = width * BytesPerPixel(format) + dice.Any({0, 0, 2, 8, 30}),
                  .nColorDepth = deep ? 16 : 8,
                  .nChannelBoundary = deep ? 65535 : 255,
                  .ePixelFormat = format,
                  .eColorSpace = deep ? dice.Any({ROMMRGB_SPACE, SRGB64_SPACE}) : SRGB_SPACE};
        const size_t stride = layout.nStride;
        // One throw of the dice seeds all the noise, however large the picture is.
        std::minstd_rand noise(dice.Below(1 << 30));
        m_blocks.assign(rowsApart ? height : 1, std::vector<uint8_t>(rowsApart ? stride : stride * height));
        for (auto& block : m_blocks) std::ranges::generate(block, [&] { return noise() >> 8; });
        for (int32_t y = 0; y < height; ++y)
            rows.push_back(rowsApart ? m_blocks[y].data() : m_blocks[0].data() + stride * y);
    }

    // With rows apart, only the first row lies behind this pointer, and Chunk is needed for the
    // others.
    BufferData Block() const { return {{rows[0]}, layout}; }
    BufferDataChunk Chunk() { return {{rows.data()}, layout}; }

    // A copy with the padding included, so that comparing two of them also shows writes beyond the
    // end of a row's pixels.
    std::vector<uint8_t> Bytes() const {
        std::vector<uint8_t> bytes;
        for (const auto& block : m_blocks) bytes.insert(bytes.end(), block.begin(), block.end());
        return bytes;
    }

    const bool rowsApart;
    BufferLayout layout;
    std::vector<uint8_t*> rows;

private:
    std::vector<std::vector<uint8_t>> m_blocks;
};

}  // namespace pixora::host
