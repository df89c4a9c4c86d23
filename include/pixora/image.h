// Records that describe pictures, masks and regions. All pixels lie in little-endian memory, row after row.
#pragma once

#include <cstdint>

namespace pixora {

// Samples of one pixel lie in the order of the name. The engine renders PF_BGRA32 and PF_BGRA64; a grey
// buffer is a mask.
enum PixelFormat : int32_t {
    PF_BGR24 = 0,   // 3 bytes, 8 bits per sample
    PF_BGR48 = 1,   // 6 bytes, 16 bits per sample
    PF_BGRA32 = 2,  // 4 bytes, 8 bits per sample
    PF_BGRA64 = 3,  // 8 bytes, 16 bits per sample
    PF_GRAY8 = 4,   // 1 byte
    PF_GRAY16 = 5,  // 2 bytes
};

// A buffer in the working space is PF_BGRA64; one of 8 bits is refused. The engine carries sRGB's white to
// D50 by von Kries scaling, so ProPhoto pixels that an ICC library made differ from its own, by up to 1,300
// of 65535 in blue.
//
// Hosts with 16-bit photos hand over the working space. SRGB64_SPACE passes through 14 bits: unedited samples
// may come back changed by a thousandth of the range, and shadows lifted by 5 EV show steps. In both, white
// is 65535, whatever nChannelBoundary says: samples of 14 bits come out dark.
enum ColorSpace : int32_t {
    SRGB_SPACE = 0,     // sRGB-encoded, values 0..255
    ROMMRGB_SPACE = 1,  // linear ROMM RGB (ProPhoto primaries, D50 white), values 0..65535: the working space
    SRGB64_SPACE = 8,   // sRGB-encoded, values 0..65535
};

// A rectangle of pixels; right and bottom lie just outside.
struct MVRECT {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    constexpr int32_t Width() const { return right - left; }
    constexpr int32_t Height() const { return bottom - top; }
    constexpr bool IsEmpty() const { return left >= right || top >= bottom; }
    friend constexpr bool operator==(const MVRECT&, const MVRECT&) = default;
};

// The region of a render, in pixels of the buffer that is rendered. Four zeros mean the whole picture, or all
// that its crop leaves; otherwise width and height are at least 1.
struct ROI {
    int32_t x = 0;
    int32_t y = 0;
    int32_t width = 0;
    int32_t height = 0;
    float angle = 0.0f;  // that of the crop, else 0; turns the region about its own top left corner

    friend constexpr bool operator==(const ROI&, const ROI&) = default;
};

// Where a picture comes from; each of its buffers tells it anew. From effect version 4 on, white balance
// corrects the blue of bright places in all but SOURCE_RAW, and automatic white balance looks for a light
// that fits the source.
enum PictureSource : int32_t {
    SOURCE_DEVELOPED = 0,  // by a camera or another program
    SOURCE_RAW = 1,        // by the host's raw decoder
    SOURCE_OTHER_RAW = 2,  // raw for automatic white balance only
};

// What both kinds of buffer say about their pixels.
struct BufferLayout {
    int32_t nWidth = 0;            // pixels per row
    int32_t nHeight = 0;           // rows
    int32_t nStride = 0;           // bytes from one row to the next
    int32_t nColorDepth = 0;       // bits per sample, 8 or 16
    int32_t nChannelBoundary = 0;  // largest sample: 255 or 65535 for pictures, a mask has its own
    PixelFormat ePixelFormat = PF_BGRA32;
    ColorSpace eColorSpace = SRGB_SPACE;
    uint8_t byHostData[140] = {};  // begins with an int32_t, a PictureSource; the rest is the host's own
    MVRECT rectROI = {};           // region for the methods that work on part of a buffer; empty: all of it
    uint8_t byReserved[32] = {};
};

struct BufferFirstRow {
    uint8_t* pBuffer = nullptr;
};

struct BufferRowTable {
    uint8_t** ppBuffer = nullptr;
};

// A picture or mask in one block. The pixels belong to the host. The first touch of fresh memory can take
// longer than the edits; huge pages spare most of that (on Linux: madvise with MADV_HUGEPAGE).
struct BufferData : BufferFirstRow, BufferLayout {};

// A picture whose rows lie apart: ppBuffer points to nHeight row pointers, which stay as long as the pixels.
struct BufferDataChunk : BufferRowTable, BufferLayout {};

}  // namespace pixora
