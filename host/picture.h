// Pictures in memory and their files: JPEG, and PNG with 8 or 16 bits a sample.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <string>
#include <vector>

// Null when memory runs out. The system maps large ones in huge pages, so their first touch takes less time.
void* AllocateZeros(size_t bytes);

// Zeros that take no memory until they are touched: a file may claim any size before it shows a row.
template <class T>
struct UntouchedZeros {
    using value_type = T;

    T* allocate(size_t count) {
        if (void* memory = AllocateZeros(count * sizeof(T))) return static_cast<T*>(memory);
        throw std::bad_alloc();
    }
    void deallocate(T* memory, size_t) { std::free(memory); }
    void construct(T*) {}
    bool operator==(const UntouchedZeros&) const = default;
};

// What a viewer needs beside the pixels. Each may be empty.
struct Metadata {
    std::string exif;     // from its TIFF header on, without small copies of the photo
    std::string profile;  // an ICC profile of an RGB space

    bool operator==(const Metadata&) const = default;
};

struct Picture {
    int width = 0;
    int height = 0;
    int bits = 8;  // of one sample, 8 or 16
    bool hasAlpha = false;
    // Blue, green, red and alpha of each pixel, whether it has alpha or not.
    std::vector<uint8_t, UntouchedZeros<uint8_t>> pixels;
    Metadata metadata;

    int RowBytes() const { return width * 4 * (bits / 8); }
    uint8_t* Row(int y) { return pixels.data() + size_t(y) * RowBytes(); }
    void Allocate() { pixels.resize(size_t(height) * RowBytes()); }
};

// For pictures of 8 bits.
Picture Resized(const Picture& picture, int width, int height);
void AddGrain(Picture& picture);  // as a camera does

// The name decides how a picture is written. Throws for names that end neither in .jpg, .jpeg nor .png.
bool IsJpegName(const std::string& path);

// Both throw std::exception with one line for the user. A picture is read upright, however the camera was
// held. One that could not be written leaves no file, and an older one of that name as it was; on most disks
// that also holds if the program is stopped. One that takes the place of an older one belongs to the same
// user and lets in the same others. The Exif data in a new file tell its size.
Picture ReadPicture(const std::string& path);
void WritePicture(const std::string& path, Picture& picture);
