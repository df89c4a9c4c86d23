/*
 * Writes a picture as a header followed directly by its rows. Header builds the fixed part in
 * memory, and WriteTiff then has the caller fill one row buffer again and again, so the whole
 * picture is never held here.
 */
#include "platform/tiff.h"

#include <fstream>
#include <limits>
#include <vector>

namespace pixora::platform {
namespace {

enum FieldType : uint16_t { kShort = 3, kLong = 4 };

// A directory entry; a value of more than four bytes is the offset of the values instead.
struct Entry {
    uint16_t tag;
    FieldType type;
    uint32_t count;
    uint32_t value;
};

// Little-endian on any machine.
template <class T>
void Put(std::vector<char>& bytes, T value) {
    for (size_t i = 0; i < sizeof(T); ++i) bytes.push_back(static_cast<char>(value >> (8 * i)));
}

std::vector<char> Header(uint32_t width, uint32_t height) {
    constexpr uint32_t kEntries = 10;
    constexpr uint32_t kDirectory = 8;
    // A count of 2 bytes, 12 for each entry and 4 for the next offset put the bit depths at 134
    // and the pixels at 142. A new entry must raise kEntries and keep the tags ascending.
    constexpr uint32_t kBitsPerSample = kDirectory + 2 + 12 * kEntries + 4;
    constexpr uint32_t kPixels = kBitsPerSample + 4 * 2;
    const Entry entries[kEntries] = {
        {256, kLong, 1, width},
        {257, kLong, 1, height},
        {258, kShort, 4, kBitsPerSample},
        {259, kShort, 1, 1},  // not compressed
        {262, kShort, 1, 2},  // RGB
        {273, kLong, 1, kPixels},
        {277, kShort, 1, 4},  // samples of a pixel
        {278, kLong, 1, height},
        {279, kLong, 1, width * height * 4},
        {338, kShort, 1, 2},  // the fourth is alpha that colours are not multiplied with
    };
    std::vector<char> bytes{'I', 'I', 42, 0};
    Put(bytes, kDirectory);
    Put(bytes, static_cast<uint16_t>(kEntries));
    for (const Entry& entry : entries) {
        Put(bytes, entry.tag);
        Put(bytes, static_cast<uint16_t>(entry.type));
        Put(bytes, entry.count);
        // A short fills the first two of the four bytes, where readers look for it, because the
        // low byte goes first.
        Put(bytes, entry.value);
    }
    Put(bytes, uint32_t{0});  // no further picture
    for (int i = 0; i < 4; ++i) Put(bytes, uint16_t{8});
    return bytes;
}

}  // namespace

bool WriteTiff(const std::filesystem::path& path, int32_t width, int32_t height,
               const std::function<void(int32_t y, uint8_t* rgba)>& fillRow) {
    constexpr uint64_t kMost = std::numeric_limits<uint32_t>::max() - 1024;
    // The 1024 bytes spared leave room for the header, and the byte count in Header then fits 32
    // bits.
    if (width < 1 || height < 1 || uint64_t{4} * width > kMost / height) return false;
    std::ofstream file(path, std::ios::binary);
    const std::vector<char> header = Header(width, height);
    file.write(header.data(), static_cast<std::streamsize>(header.size()));
    std::vector<uint8_t> row(size_t{4} * width);
    // A file that did not open ends the loop before fillRow is called.
    for (int32_t y = 0; y < height && file; ++y) {
        fillRow(y, row.data());
        file.write(reinterpret_cast<const char*>(row.data()), static_cast<std::streamsize>(row.size()));
    }
    // Closing writes what is still buffered, so a full disk may show only here.
    file.close();
    return !file.fail();
}

}  // namespace pixora::platform
