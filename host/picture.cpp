#include "picture.h"

#include <png.h>
#include <turbojpeg.h>
#include <unistd.h>

#include <cctype>
#include <cerrno>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string_view>

namespace {

constexpr int kJpegQuality = 92;
constexpr size_t kJpegHead = 20;  // start marker and JFIF segment, with which every file of turbojpeg begins

using File = std::unique_ptr<FILE, decltype(&std::fclose)>;
using Jpeg = std::unique_ptr<void, decltype(&tjDestroy)>;

void CheckFile(bool isGood) {
    if (!isGood) throw std::runtime_error(std::strerror(errno));
}

// ---- JPEG ----

// The segments that tell how the photo was held and what its colours mean. Each begins with 0xFF, its kind
// and its length without these two bytes.
std::vector<uint8_t> FindMetadata(const std::vector<uint8_t>& file) {
    using namespace std::string_view_literals;
    constexpr uint8_t kExif = 0xE1, kIcc = 0xE2, kPictureBegins = 0xDA;
    std::vector<uint8_t> metadata;
    for (size_t at = 2; at + 4 <= file.size() && file[at] == 0xFF && file[at + 1] != kPictureBegins;) {
        const size_t size = 2 + file[at + 2] * 256 + file[at + 3];
        if (size < 4 || at + size > file.size()) break;
        const std::string_view content(reinterpret_cast<const char*>(&file[at + 4]), size - 4);
        if ((file[at + 1] == kExif && content.starts_with("Exif\0"sv)) ||
            (file[at + 1] == kIcc && content.starts_with("ICC_PROFILE\0"sv)))
            metadata.insert(metadata.end(), &file[at], &file[at] + size);
        at += size;
    }
    return metadata;
}

Picture ReadJpeg(FILE* file) {
    std::vector<uint8_t> content;
    uint8_t part[65536];
    while (const size_t size = std::fread(part, 1, sizeof(part), file))
        content.insert(content.end(), part, part + size);

    Picture picture;
    const Jpeg jpeg(tjInitDecompress(), &tjDestroy);
    int subsampling, colours;
    int result = tjDecompressHeader3(jpeg.get(), content.data(), content.size(), &picture.width,
                                     &picture.height, &subsampling, &colours);
    if (result == 0) {
        picture.Allocate();
        result = tjDecompress2(jpeg.get(), content.data(), content.size(), picture.Row(0), picture.width,
                               picture.RowBytes(), picture.height, TJPF_BGRA, 0);
    }
    if (result != 0) throw std::runtime_error(tjGetErrorStr2(jpeg.get()));
    picture.metadata = FindMetadata(content);
    return picture;
}

void WriteJpeg(FILE* file, Picture& picture) {
    const Jpeg jpeg(tjInitCompress(), &tjDestroy);
    uint8_t* content = nullptr;
    unsigned long size = 0;
    const int result = tjCompress2(jpeg.get(), picture.Row(0), picture.width, picture.RowBytes(),
                                   picture.height, TJPF_BGRA, &content, &size, TJSAMP_444, kJpegQuality, 0);
    const std::unique_ptr<uint8_t, decltype(&tjFree)> owner(content, &tjFree);
    if (result != 0) throw std::runtime_error(tjGetErrorStr2(jpeg.get()));
    std::vector<uint8_t> complete(content, content + size);
    complete.insert(complete.begin() + kJpegHead, picture.metadata.begin(), picture.metadata.end());
    std::fwrite(complete.data(), 1, complete.size(), file);
}

// ---- PNG ----

void OnPngError(png_structp png, const char* message) {
    *static_cast<std::string*>(png_get_error_ptr(png)) = message;
    png_longjmp(png, 1);
}

void OnPngWarning(png_structp, const char*) {}

// An error of libpng jumps out of `work` and back to here without a call of any destructor, so `work` makes
// no object that needs one.
template <class Work>
void RunPng(png_structp png, Work work) {
    if (!png) throw std::runtime_error("libpng does not start");
    if (setjmp(png_jmpbuf(png)) == 0) work();
}

Picture ReadPng(FILE* file) {
    Picture picture;
    std::string error;
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, &error, OnPngError, OnPngWarning);
    png_infop info = png_create_info_struct(png);
    RunPng(png, [&] {
        png_init_io(png, file);
        png_read_info(png, info);
        picture.width = png_get_image_width(png, info);
        picture.height = png_get_image_height(png, info);
        picture.bits = png_get_bit_depth(png, info) == 16 ? 16 : 8;
        picture.hasAlpha =
            (png_get_color_type(png, info) & PNG_COLOR_MASK_ALPHA) || png_get_valid(png, info, PNG_INFO_tRNS);
        picture.Allocate();

        // Palettes, greys and RGB all arrive as blue, green, red and alpha, with the low byte first.
        png_set_expand(png);
        png_set_gray_to_rgb(png);
        png_set_add_alpha(png, 0xFFFF, PNG_FILLER_AFTER);
        png_set_bgr(png);
        png_set_swap(png);
        const int passes = png_set_interlace_handling(png);
        png_read_update_info(png, info);
        for (int pass = 0; pass < passes; ++pass)
            for (int y = 0; y < picture.height; ++y) png_read_row(png, picture.Row(y), nullptr);
        png_read_end(png, nullptr);
    });
    png_destroy_read_struct(&png, &info, nullptr);
    if (!error.empty()) throw std::runtime_error(error);
    return picture;
}

void WritePng(FILE* file, Picture& picture) {
    std::string error;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, &error, OnPngError, OnPngWarning);
    png_infop info = png_create_info_struct(png);
    RunPng(png, [&] {
        png_init_io(png, file);
        png_set_IHDR(png, info, picture.width, picture.height, picture.bits,
                     picture.hasAlpha ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        png_write_info(png, info);
        if (!picture.hasAlpha) png_set_filler(png, 0, PNG_FILLER_AFTER);
        png_set_bgr(png);
        png_set_swap(png);
        for (int y = 0; y < picture.height; ++y) png_write_row(png, picture.Row(y));
        png_write_end(png, nullptr);
    });
    png_destroy_write_struct(&png, &info);
    if (!error.empty()) throw std::runtime_error(error);
}

}  // namespace

bool IsJpegName(const std::string& path) {
    std::string ending = std::filesystem::path(path).extension();
    for (char& c : ending) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    if (ending == ".jpg" || ending == ".jpeg") return true;
    if (ending == ".png") return false;
    throw std::runtime_error(path + ": a picture is written as .jpg, .jpeg or .png");
}

Picture ReadPicture(const std::string& path) try {
    const File file(std::fopen(path.c_str(), "rb"), &std::fclose);
    CheckFile(file != nullptr);
    const int first = std::ungetc(std::getc(file.get()), file.get());
    if (first == 0xFF) return ReadJpeg(file.get());
    if (first == 0x89) return ReadPng(file.get());
    throw std::runtime_error("neither a JPEG nor a PNG file");
} catch (const std::exception& error) {
    throw std::runtime_error(path + ": " + error.what());
}

void WritePicture(const std::string& path, Picture& picture) {
    const bool isJpeg = IsJpegName(path);
    const std::string part = path + "." + std::to_string(getpid()) + ".part";
    try {
        File file(std::fopen(part.c_str(), "wbx"), &std::fclose);
        CheckFile(file != nullptr);
        isJpeg ? WriteJpeg(file.get(), picture) : WritePng(file.get(), picture);
        CheckFile(std::fflush(file.get()) == 0 && !std::ferror(file.get()));
        CheckFile(std::fclose(file.release()) == 0);
        CheckFile(std::rename(part.c_str(), path.c_str()) == 0);
    } catch (const std::exception& error) {
        std::remove(part.c_str());
        throw std::runtime_error(path + ": " + error.what());
    }
}
