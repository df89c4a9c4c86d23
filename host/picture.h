// Pictures in memory and their files: JPEG, and PNG with 8 or 16 bits a sample.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct Picture {
    int width = 0;
    int height = 0;
    int bits = 8;  // of one sample, 8 or 16
    bool hasAlpha = false;
    std::vector<uint8_t> pixels;    // blue, green, red and alpha of each pixel, whether it has alpha or not
    std::vector<uint8_t> metadata;  // Exif and ICC segments of a JPEG file, as they stand there

    int RowBytes() const { return width * 4 * (bits / 8); }
    uint8_t* Row(int y) { return pixels.data() + size_t(y) * RowBytes(); }
    void Allocate() { pixels.resize(size_t(height) * RowBytes()); }
};

// The name decides how a picture is written. Throws for names that end neither in .jpg, .jpeg nor .png.
bool IsJpegName(const std::string& path);

// Both throw std::exception with one line for the user. A picture that could not be written leaves no file,
// and an older one of that name as it was.
Picture ReadPicture(const std::string& path);
void WritePicture(const std::string& path, Picture& picture);
