/*
 * Dumps a buffer of two pixels and reads the file back with a small TIFF parser, then checks which
 * folder a dump lands in and what happens when it cannot be written or is switched off. The switch
 * and the folder setting outlive a test, so the fixture puts them back after each one.
 */
#include "pixel/debug_image.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <iterator>
#include <map>
#include <vector>

#include "platform/module.h"
#include "runtime/debug_image_switch.h"

namespace pixora {
namespace {

namespace fs = std::filesystem;

class DebugImage : public ::testing::Test {
protected:
    void SetUp() override {
        fs::create_directories(m_folder);
        s_lEnableDebugImage = 1;
    }
    void TearDown() override {
        s_lEnableDebugImage = 0;
        s_wszDebugImagePath.Set({});
        fs::remove_all(m_folder);
    }

    // The process id keeps test runs that go on at the same time out of each other's folder.
    const fs::path m_folder = fs::path(::testing::TempDir()) / ("debug images " + std::to_string(getpid()));
};

// The fields of a little-endian TIFF file and the bytes of its one strip, read without the writer's help.
struct Tiff {
    std::map<uint32_t, uint32_t> fields;
    std::vector<uint8_t> pixels;
};

Tiff ReadTiff(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    const std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    const auto number = [&](size_t at, int size) {
        uint32_t value = 0;
        for (int i = size - 1; i >= 0; --i) value = value << 8 | bytes.at(at + i);
        return value;
    };
    Tiff tiff;
    // The bytes 49 49 2A 00 open a little-endian TIFF. A missing file yields no bytes and so no
    // fields, which the expectations then read as 0.
    if (bytes.size() < 8 || number(0, 4) != 0x002A4949) return tiff;
    const size_t directory = number(4, 4);
    for (uint32_t i = 0; i < number(directory, 2); ++i) {
        const size_t entry = directory + 2 + i * 12;
        // A lone SHORT fills just the first two bytes of the four-byte value, so the other two
        // must not be read into it.
        const bool isShort = number(entry + 2, 2) == 3 && number(entry + 4, 4) == 1;
        tiff.fields[number(entry, 2)] = number(entry + 8, isShort ? 2 : 4);
    }
    // Tags 273 and 279 are the strip's offset and length: the strip has to end the file.
    EXPECT_EQ(bytes.size(), tiff.fields[273] + tiff.fields[279]);
    tiff.pixels.assign(bytes.begin() + tiff.fields[273], bytes.end());
    return tiff;
}

OwnedPixelBuffer TwoPixels(int32_t boundary) {
    OwnedPixelBuffer buffer;
    CreatePixelBuffer(1, 2, 6, 16, boundary, buffer);
    // Rows begin six samples apart, so the two 7s are padding that must not reach the file.
    const uint16_t samples[] = {0x1234, 0x5678, 0x9ABC, 0xFFFF, 7, 7, 0x0001, 0x0102, 0x0203, 0x0304};
    std::copy(std::begin(samples), std::end(samples), buffer.pBuffer);
    return buffer;
}

TEST_F(DebugImage, HoldsTheBytesOfTheBufferAsRgba) {
    const std::pair<int32_t, std::vector<uint8_t>> cases[] = {
        {65535, {0x9A, 0x56, 0x12, 0xFF, 2, 1, 0, 3}},
        {255, {0xBC, 0x78, 0x34, 0xFF, 3, 2, 1, 4}},
    };
    for (const auto& [boundary, bytes] : cases) {
        ASSERT_EQ(S_OK, DumpDebugImage(TwoPixels(boundary), "result", m_folder));
        Tiff tiff = ReadTiff(m_folder / "result.jpg");
        EXPECT_EQ(1u, tiff.fields[256]);
        EXPECT_EQ(2u, tiff.fields[257]);
        EXPECT_EQ(4u, tiff.fields[277]);
        EXPECT_EQ(bytes, tiff.pixels);
    }
}

TEST_F(DebugImage, LandsInTheRightFolder) {
    s_wszDebugImagePath.Set(m_folder);
    EXPECT_EQ(S_OK, DumpDebugImage(TwoPixels(255), "003_a/b\\c"));
    EXPECT_TRUE(fs::exists(m_folder / "003_a_b_c.jpg"));

    s_wszDebugImagePath.Set({});
    // The directory already ends with a separator, so the name is appended directly.
    const fs::path besideModule = platform::g_ModuleDirectory + "debug_image_test.jpg";
    EXPECT_EQ(S_OK, DumpDebugImage(TwoPixels(255), "debug_image_test"));
    EXPECT_TRUE(fs::remove(besideModule));

    EXPECT_EQ(E_FAIL, DumpDebugImage(TwoPixels(255), "result", m_folder / "missing"));
    s_lEnableDebugImage = 0;
    EXPECT_EQ(S_OK, DumpDebugImage(TwoPixels(255), "off", m_folder));
    EXPECT_FALSE(fs::exists(m_folder / "off.jpg"));
}

}  // namespace
}  // namespace pixora
