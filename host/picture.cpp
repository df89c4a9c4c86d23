#include "picture.h"

#include <fcntl.h>
#include <jerror.h>
#include <jpeglib.h>
#include <linux/posix_acl_xattr.h>
#include <png.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <memory>
#include <random>
#include <stdexcept>
#include <string_view>
#include <tuple>
#include <utility>

namespace {

using namespace std::string_view_literals;

constexpr int kJpegQuality = 92;

struct CloseFile {
    void operator()(FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

void CheckFile(bool isGood) {
    if (!isGood) throw std::runtime_error(std::strerror(errno));
}

// Makes room for the size that a file claims.
void AllocateClaimed(Picture& picture) {
    const double memory = double{1} * sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE);
    if (double{1} * picture.height * picture.RowBytes() > memory) throw std::bad_alloc();
    picture.Allocate();
}

// Grey pictures become colour pictures here, and their profile would no longer fit.
std::string ProfileIfRgb(std::string_view profile) {
    constexpr size_t kSpaceAt = 16;
    return std::string(profile.size() > kSpaceAt && profile.substr(kSpaceAt).starts_with("RGB ") ? profile
                                                                                                 : "");
}

std::runtime_error Damaged(const std::string& details) {
    return std::runtime_error("the file is damaged or cut short (" + details + ")");
}

// ---- Exif data ----

// Directories of tags. Numbers stand there with the low byte first ("II") or last ("MM"). Damaged data may
// name any place: behind the end there are zeros, and nothing is written.
class Exif {
public:
    explicit Exif(std::string& data) : m_data(data), m_lowFirst(data.starts_with("II")) {}

    size_t FirstDirectory() const { return Read(4, 4); }
    // Takes the next directory out of the chain, and answers its place.
    size_t TakeNext(size_t directory) {
        const size_t link = directory + 2 + Read(directory, 2) * kEntry, next = Read(link, 4);
        Write(link, 4, 0);
        return next;
    }

    // The place of a tag's entry; the end without the tag.
    size_t Find(size_t directory, uint32_t tag) const {
        const size_t entries = directory == 0 ? 0 : Read(directory, 2);
        for (size_t i = 0; i < entries; ++i)
            if (Read(directory + 2 + i * kEntry, 2) == tag) return directory + 2 + i * kEntry;
        return m_data.size();
    }
    bool HasOneValue(size_t entry) const { return Read(entry + 4, 4) == 1; }
    uint32_t Value(size_t entry) const { return Read(entry + 8, ValueBytes(entry)); }
    void SetValue(size_t entry, uint32_t value) { Write(entry + 8, ValueBytes(entry), value); }

    void Wipe(size_t at, size_t bytes) {
        if (at < m_data.size()) std::fill_n(&m_data[at], std::min(bytes, m_data.size() - at), 0);
    }

private:
    static constexpr size_t kEntry = 12;  // tag, type, count and value
    static constexpr uint32_t kShort = 3;

    size_t ValueBytes(size_t entry) const { return Read(entry + 2, 2) == kShort ? 2 : 4; }

    uint32_t Read(size_t at, size_t bytes) const {
        uint32_t number = 0;
        for (size_t i = 0; i < bytes && at + bytes <= m_data.size(); ++i)
            number = number << 8 | uint8_t(m_data[m_lowFirst ? at + bytes - 1 - i : at + i]);
        return number;
    }
    void Write(size_t at, size_t bytes, uint32_t number) {
        for (size_t i = 0; i < bytes && at + bytes <= m_data.size(); ++i, number >>= 8)
            m_data[m_lowFirst ? at + i : at + bytes - 1 - i] = char(number);
    }

    std::string& m_data;
    const bool m_lowFirst;
};

// Leaves 1 there, which is upright.
int TakeOrientation(std::string& data) {
    Exif exif(data);
    const size_t entry = exif.Find(exif.FirstDirectory(), 0x0112);
    const uint32_t orientation = exif.Value(entry);
    if (orientation < 1 || orientation > 8) return 1;
    exif.SetValue(entry, 1);
    return int(orientation);
}

// Width and height stand in the first directory or in the one for the exposure, if at all.
void SetSize(std::string& data, const Picture& picture) {
    Exif exif(data);
    const size_t first = exif.FirstDirectory(), exposure = exif.Value(exif.Find(first, 0x8769));
    for (const auto& [directory, width] : {std::pair(first, 0x0100), {exposure, 0xA002}}) {
        exif.SetValue(exif.Find(directory, width), picture.width);
        exif.SetValue(exif.Find(directory, width + 1), picture.height);
    }
}

// The end of the JPEG file that begins there; its beginning if it is none.
size_t FindJpegEnd(std::string_view data, size_t begin) {
    constexpr int kMostSegments = 100;  // before the pixels; without a limit, some data would take hours
    const auto byte = [&](size_t at) { return at < data.size() ? uint8_t(data[at]) : 0; };
    size_t at = begin + 2;
    for (int i = 0; i < kMostSegments && byte(at) == 0xFF; ++i) {
        if (byte(at + 1) == 0xDA) return std::min(data.find("\xFF\xD9", at), data.size() - 2) + 2;
        at += byte(at + 1) == 0xFF ? 1 : 2 + byte(at + 2) * 256 + byte(at + 3);
    }
    return begin;
}

// Cameras add small copies of the photo: one in a second directory, larger ones among the maker's notes. File
// managers would go on showing them in place of the result, with all that a crop has cut off.
void WipeSmallCopies(std::string& data) {
    Exif exif(data);
    for (size_t at = 0; (at = data.find("\xFF\xD8\xFF", at)) != data.npos; ++at)
        exif.Wipe(at, FindJpegEnd(data, at) - at);

    // Some early ones store it as plain pixels, in one strip.
    const size_t second = exif.TakeNext(exif.FirstDirectory()), strip = exif.Find(second, 0x0111);
    if (exif.HasOneValue(strip)) exif.Wipe(exif.Value(strip), exif.Value(exif.Find(second, 0x0117)));
}

// ---- How the camera was held ----

// Walks through the stored pixels in the order in which the upright picture has them.
template <size_t kPixelBytes>
void CopyTurned(const Picture& stored, int orientation, Picture& upright) {
    const bool isMirroredX = orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8;
    const bool isMirroredY = orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
    const ptrdiff_t lastX = stored.width - 1, lastY = stored.height - 1, row = stored.width;
    ptrdiff_t across = isMirroredX ? -1 : 1, down = isMirroredY ? -row : row;
    if (orientation >= 5) std::swap(across, down);
    const ptrdiff_t first = (isMirroredX ? lastX : 0) + (isMirroredY ? lastY * row : 0);
    for (int y = 0; y < upright.height; ++y) {
        const uint8_t* source = stored.pixels.data() + (first + y * down) * ptrdiff_t{kPixelBytes};
        uint8_t* target = upright.Row(y);
        for (int x = 0; x < upright.width; ++x)
            std::memcpy(target + x * kPixelBytes, source + x * across * ptrdiff_t{kPixelBytes}, kPixelBytes);
    }
}

Picture Upright(Picture stored) {
    const int orientation = TakeOrientation(stored.metadata.exif);
    if (orientation == 1) return stored;
    Picture upright{.width = stored.width, .height = stored.height, .bits = stored.bits};
    if (orientation >= 5) std::swap(upright.width, upright.height);
    upright.hasAlpha = stored.hasAlpha;
    upright.metadata = std::move(stored.metadata);
    upright.Allocate();
    (stored.bits == 16 ? CopyTurned<8> : CopyTurned<4>)(stored, orientation, upright);
    return upright;
}

// ---- JPEG ----

constexpr int kExif = JPEG_APP0 + 1, kProfile = JPEG_APP0 + 2;
constexpr auto kExifName = "Exif\0\0"sv, kProfileName = "ICC_PROFILE\0"sv;
constexpr size_t kLongestContent = 65533;

struct JpegErrors : jpeg_error_mgr {
    std::jmp_buf stopped;
    char message[JMSG_LENGTH_MAX] = "";
};

void OnJpegError(j_common_ptr jpeg) {
    auto& errors = static_cast<JpegErrors&>(*jpeg->err);
    errors.format_message(jpeg, errors.message);
    std::longjmp(errors.stopped, 1);
}

// A warning tells of damage, except for three habits of phones and cameras: a revision of the file format
// that nobody knows, a scan header without a range of frequencies, where only progressive files have a
// choice, and bytes between the picture and the end marker.
void OnJpegMessage(j_common_ptr jpeg, int level) {
    const jpeg_error_mgr& errors = *jpeg->err;
    const bool isFilledUp = errors.msg_code == JWRN_EXTRANEOUS_DATA && errors.msg_parm.i[1] == JPEG_EOI;
    if (level < 0 && !isFilledUp && errors.msg_code != JWRN_JFIF_MAJOR &&
        errors.msg_code != JWRN_NOT_SEQUENTIAL)
        OnJpegError(jpeg);
}

// A lost sector reads as zeros, which decode to some picture like any other bytes. Blank areas and fillings
// are long rows of zeros too, but don't begin and end where sectors do.
bool LacksSectors(const uint8_t* file, const uint8_t* scan, const uint8_t* end) {
    constexpr int kSector = 512;
    while ((scan = std::search_n(scan, end, kSector, 0)) != end) {
        const uint8_t* const next = std::find_if(scan, end, [](uint8_t byte) { return byte != 0; });
        // The byte on either side may be a zero of the picture.
        if ((scan + 1 - file) % kSector <= 1 && (next - file) % kSector <= 1) return true;
        scan = next;
    }
    return false;
}

// Answers the error that stopped the work, if any. It jumps out of `work` as an error of libpng does below.
template <class Jpeg, class Work>
std::string RunJpeg(Work work) {
    Jpeg jpeg{};
    JpegErrors errors;
    jpeg.err = jpeg_std_error(&errors);
    errors.error_exit = OnJpegError;
    errors.emit_message = OnJpegMessage;
    const std::unique_ptr<jpeg_common_struct, decltype(&jpeg_destroy)> owner(
        reinterpret_cast<j_common_ptr>(&jpeg), &jpeg_destroy);
    if (setjmp(errors.stopped) == 0) work(jpeg);
    return errors.message;
}

// A profile comes in pieces, each behind its number and their count.
Metadata FindMetadata(jpeg_saved_marker_ptr segment) {
    Metadata metadata;
    std::map<uint8_t, std::string_view> pieces;
    for (; segment; segment = segment->next) {
        const std::string_view content(reinterpret_cast<const char*>(segment->data), segment->data_length);
        if (segment->marker == kExif && content.starts_with(kExifName) && metadata.exif.empty())
            metadata.exif = content.substr(kExifName.size());
        if (segment->marker == kProfile && content.starts_with(kProfileName) &&
            content.size() > kProfileName.size() + 2)
            pieces[content[kProfileName.size()]] = content.substr(kProfileName.size() + 2);
    }
    std::string profile;
    for (const auto& piece : pieces) profile += piece.second;
    metadata.profile = ProfileIfRgb(profile);
    return metadata;
}

Picture ReadJpeg(FILE* file) {
    std::vector<uint8_t> content;
    uint8_t part[65536];
    while (const size_t size = std::fread(part, 1, sizeof(part), file))
        content.insert(content.end(), part, part + size);

    Picture picture;
    const std::string error = RunJpeg<jpeg_decompress_struct>([&](jpeg_decompress_struct& jpeg) {
        jpeg_create_decompress(&jpeg);
        jpeg_mem_src(&jpeg, content.data(), content.size());
        for (const int kind : {kExif, kProfile}) jpeg_save_markers(&jpeg, kind, kLongestContent);
        jpeg_read_header(&jpeg, TRUE);
        if (jpeg.jpeg_color_space == JCS_CMYK || jpeg.jpeg_color_space == JCS_YCCK)
            throw std::runtime_error("its colours are CMYK, for print; convert it to RGB first");
        picture.metadata = FindMetadata(jpeg.marker_list);
        picture.width = jpeg.image_width;
        picture.height = jpeg.image_height;
        AllocateClaimed(picture);

        const uint8_t* const scan = jpeg.src->next_input_byte;
        jpeg.out_color_space = JCS_EXT_BGRA;
        jpeg_start_decompress(&jpeg);
        while (jpeg.output_scanline < jpeg.output_height) {
            uint8_t* row = picture.Row(jpeg.output_scanline);
            jpeg_read_scanlines(&jpeg, &row, 1);
        }
        jpeg_finish_decompress(&jpeg);
        if (LacksSectors(content.data(), scan, jpeg.src->next_input_byte))
            throw Damaged("a part of the picture is missing");
    });
    if (!error.empty()) throw Damaged(error);
    return picture;
}

void WriteJpeg(FILE* file, Picture& picture, const Metadata& metadata) {
    constexpr size_t kLongestProfile = 255 * (kLongestContent - kProfileName.size() - 2);
    const std::string& profile = metadata.profile;
    const std::string exif = std::string(kExifName) + metadata.exif;
    if (exif.size() > kLongestContent || profile.size() > kLongestProfile)
        throw std::runtime_error("the photo's Exif data or profile is too long for JPEG; write a PNG");
    const auto bytes = [](const std::string& text) { return reinterpret_cast<const uint8_t*>(text.data()); };

    const std::string error = RunJpeg<jpeg_compress_struct>([&](jpeg_compress_struct& jpeg) {
        jpeg_create_compress(&jpeg);
        jpeg_stdio_dest(&jpeg, file);
        jpeg.image_width = picture.width;
        jpeg.image_height = picture.height;
        jpeg.input_components = 4;
        jpeg.in_color_space = JCS_EXT_BGRA;
        jpeg_set_defaults(&jpeg);
        jpeg_set_quality(&jpeg, kJpegQuality, TRUE);
        jpeg.comp_info[0].h_samp_factor = jpeg.comp_info[0].v_samp_factor = 1;  // colours as fine as light
        jpeg_start_compress(&jpeg, TRUE);
        if (exif.size() > kExifName.size()) jpeg_write_marker(&jpeg, kExif, bytes(exif), exif.size());
        if (!profile.empty()) jpeg_write_icc_profile(&jpeg, bytes(profile), profile.size());
        while (jpeg.next_scanline < jpeg.image_height) {
            uint8_t* row = picture.Row(jpeg.next_scanline);
            jpeg_write_scanlines(&jpeg, &row, 1);
        }
        jpeg_finish_compress(&jpeg);
    });
    CheckFile(!std::ferror(file));  // libjpeg says no more than that it failed
    if (!error.empty()) throw std::runtime_error(error);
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

Metadata FindMetadata(png_structp png, png_infop info) {
    Metadata metadata;
    png_charp name;
    int compression;
    png_bytep bytes;
    png_uint_32 size;
    if (png_get_eXIf_1(png, info, &size, &bytes)) metadata.exif.assign(bytes, bytes + size);
    if (png_get_iCCP(png, info, &name, &compression, &bytes, &size))
        metadata.profile = ProfileIfRgb({reinterpret_cast<char*>(bytes), size});
    return metadata;
}

void SetMetadata(png_structp png, png_infop info, Metadata& metadata) {
    const auto bytes = [](std::string& text) { return reinterpret_cast<png_bytep>(text.data()); };
    png_set_benign_errors(png, 1);  // a damaged profile is left out
    if (!metadata.exif.empty()) png_set_eXIf_1(png, info, metadata.exif.size(), bytes(metadata.exif));
    if (!metadata.profile.empty())
        png_set_iCCP(png, info, "ICC profile", PNG_COMPRESSION_TYPE_BASE, bytes(metadata.profile),
                     metadata.profile.size());
}

Picture ReadPng(FILE* file) {
    Picture picture;
    std::string error;
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, &error, OnPngError, OnPngWarning);
    png_infop info = png_create_info_struct(png);
    const auto destroy = [&](png_struct*) { png_destroy_read_struct(&png, &info, nullptr); };
    const std::unique_ptr<png_struct, decltype(destroy)> owner(png, destroy);
    RunPng(png, [&] {
        png_init_io(png, file);
        png_read_info(png, info);
        picture.width = png_get_image_width(png, info);
        picture.height = png_get_image_height(png, info);
        picture.bits = png_get_bit_depth(png, info) == 16 ? 16 : 8;
        picture.hasAlpha =
            (png_get_color_type(png, info) & PNG_COLOR_MASK_ALPHA) || png_get_valid(png, info, PNG_INFO_tRNS);
        AllocateClaimed(picture);

        // Palettes, greys and RGB all arrive as blue, green, red and alpha, with the low byte first.
        png_set_expand(png);
        png_set_gray_to_rgb(png);
        png_set_add_alpha(png, 0xFFFF, PNG_FILLER_AFTER);
        png_set_bgr(png);
        png_set_swap(png);
        // Without a profile, a file may still tell that its values are linear. Any other gamma is not to be
        // trusted: video tools write 0.51 into stills that look right as they are.
        double gamma;
        if (!png_get_valid(png, info, PNG_INFO_iCCP | PNG_INFO_sRGB) && png_get_gAMA(png, info, &gamma) &&
            gamma > 0.9)
            png_set_gamma(png, PNG_DEFAULT_sRGB, gamma);
        const int passes = png_set_interlace_handling(png);
        png_read_update_info(png, info);
        for (int pass = 0; pass < passes; ++pass)
            for (int y = 0; y < picture.height; ++y) png_read_row(png, picture.Row(y), nullptr);
        png_read_end(png, info);
    });
    if (!error.empty()) throw Damaged(error);
    picture.metadata = FindMetadata(png, info);
    return picture;
}

void WritePng(FILE* file, Picture& picture, Metadata& metadata) {
    std::string error;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, &error, OnPngError, OnPngWarning);
    png_infop info = png_create_info_struct(png);
    RunPng(png, [&] {
        png_init_io(png, file);
        png_set_IHDR(png, info, picture.width, picture.height, picture.bits,
                     picture.hasAlpha ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        SetMetadata(png, info, metadata);
        png_write_info(png, info);
        if (!picture.hasAlpha) png_set_filler(png, 0, PNG_FILLER_AFTER);
        png_set_bgr(png);
        png_set_swap(png);
        for (int y = 0; y < picture.height; ++y) png_write_row(png, picture.Row(y));
        png_write_end(png, nullptr);
    });
    png_destroy_write_struct(&png, &info);
    CheckFile(!std::ferror(file));  // libpng says no more than that it failed
    if (!error.empty()) throw std::runtime_error(error);
}

// ---- Sizes ----

// The pixels of the source that make one of the result: a tent as wide as the larger of the two pixels.
struct Taps {
    int first = 0;
    std::vector<float> weights;
};

std::vector<Taps> MakeTaps(int from, int to) {
    const double step = double(from) / to, reach = std::max(1.0, step);
    std::vector<Taps> all(to);
    for (int i = 0; i < to; ++i) {
        const double centre = (i + 0.5) * step - 0.5;
        Taps& taps = all[i];
        taps.first = std::max(0, int(std::ceil(centre - reach)));
        float sum = 0;
        for (int at = taps.first; at < from && at < centre + reach; ++at)
            sum += taps.weights.emplace_back(1 - std::fabs(at - centre) / reach);
        for (float& weight : taps.weights) weight /= sum;
    }
    return all;
}

// ---- New files ----

constexpr char kOpenFiles[] = "/proc/self/fd/";

// A file without a name: if the program is stopped, nothing is left of it. Not every disk has such files.
int OpenNameless(const std::string& folder, mode_t mode) {
    const bool canBeNamed = access(kOpenFiles, X_OK) == 0;
    return canBeNamed ? open(folder.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, mode) : -1;
}

bool GiveName(int file, const std::string& path) {
    const std::string link = kOpenFiles + std::to_string(file);
    return linkat(AT_FDCWD, link.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

// Gives a new file, which only its owner can read, the rights of an older one. At no moment can anybody read
// it who may not read the older one.
void CopyRights(const std::string& olderPath, const struct stat& older, int file) {
    // A list of further users and groups. The mode then has the most that any of them may in place of the
    // group's bits.
    constexpr char kList[] = "system.posix_acl_access";
    struct {
        posix_acl_xattr_header header;
        posix_acl_xattr_entry entries[8191];  // the system allows no more
    } list;
    const ssize_t size = std::max<ssize_t>(0, getxattr(olderPath.c_str(), kList, &list, sizeof(list)));

    // Without a list to copy, the one that new files get from their folder goes. An empty one in its place
    // would do, but Linux 6.1 refuses it.
    const bool keepsGroup = fchown(file, -1, older.st_gid) == 0;
    const int listed =
        keepsGroup && size > 0 ? fsetxattr(file, kList, &list, size, 0) : fremovexattr(file, kList);
    const bool keepsList = listed == 0 || errno == ENOTSUP || errno == ENODATA;
    mode_t mode = older.st_mode & 0777;
    if (!keepsGroup || !keepsList) {
        mode_t everybody = mode & mode >> 3 & 07;
        for (size_t i = 0; i < size / sizeof(list.entries[0]); ++i) everybody &= list.entries[i].e_perm;
        mode = (mode & 0700) | everybody << 3 | everybody;
    }
    fchmod(file, mode);
    std::ignore = fchown(file, older.st_uid, -1);  // only root can
}

}  // namespace

void* AllocateZeros(size_t bytes) {
    constexpr size_t kPage = 4096, kWorthwhile = size_t{4} << 20;
    void* const memory = std::calloc(bytes, 1);
    if (memory && bytes >= kWorthwhile) {
        const size_t skipped = kPage - reinterpret_cast<uintptr_t>(memory) % kPage;
        madvise(static_cast<char*>(memory) + skipped, (bytes - skipped) / kPage * kPage, MADV_HUGEPAGE);
    }
    return memory;
}

Picture Resized(const Picture& picture, int width, int height) {
    Picture result{.width = width, .height = height, .hasAlpha = picture.hasAlpha};
    result.Allocate();
    const std::vector<Taps> columns = MakeTaps(picture.width, width), rows = MakeTaps(picture.height, height);
    for (int y = 0; y < height; ++y) {
        std::vector<float> line(picture.RowBytes());
        const uint8_t* source = &picture.pixels[size_t(rows[y].first) * line.size()];
        for (const float weight : rows[y].weights) {
            for (float& sum : line) sum += weight * *source++;
        }
        for (int i = 0; i < width * 4; ++i) {
            const Taps& taps = columns[i / 4];
            float sum = 0.5f;
            for (size_t k = 0; k < taps.weights.size(); ++k)
                sum += taps.weights[k] * line[(taps.first + k) * 4 + i % 4];
            result.Row(y)[i] = static_cast<uint8_t>(sum);
        }
    }
    return result;
}

void AddGrain(Picture& picture) {
    std::minstd_rand random(1);
    for (size_t i = 0; i < picture.pixels.size(); ++i) {
        if (i % 4 != 3)
            picture.pixels[i] = uint8_t(std::clamp(picture.pixels[i] + int(random() % 7) - 3, 0, 255));
    }
}

bool IsJpegName(const std::string& path) {
    std::string ending = std::filesystem::path(path).extension();
    for (char& c : ending) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    if (ending == ".jpg" || ending == ".jpeg") return true;
    if (ending == ".png") return false;
    throw std::runtime_error(path + ": a picture is written as .jpg, .jpeg or .png");
}

Picture ReadPicture(const std::string& path) try {
    const File file(std::fopen(path.c_str(), "rb"));
    CheckFile(file != nullptr);
    const int first = std::ungetc(std::getc(file.get()), file.get());
    if (first != 0xFF && first != 0x89) throw std::runtime_error("neither a JPEG nor a PNG file");
    Picture stored = first == 0xFF ? ReadJpeg(file.get()) : ReadPng(file.get());
    WipeSmallCopies(stored.metadata.exif);
    return Upright(std::move(stored));
} catch (const std::bad_alloc&) {
    throw std::runtime_error(path + ": the picture is too large for this computer's memory");
} catch (const std::exception& error) {
    throw std::runtime_error(path + ": " + error.what());
}

void WritePicture(const std::string& path, Picture& picture) {
    const bool isJpeg = IsJpegName(path);
    struct stat older;
    const bool isThere = stat(path.c_str(), &older) == 0 && S_ISREG(older.st_mode);
    const std::string target = isThere ? std::filesystem::canonical(path).string() : path;  // behind links
    const std::string folder = target.substr(0, target.rfind('/') + 1);
    const std::string part = folder + std::to_string(std::random_device()()) + ".part";
    const mode_t mode = isThere ? 0600 : 0666;
    Metadata metadata = picture.metadata;
    SetSize(metadata.exif, picture);
    try {
        if (isThere) CheckFile(access(target.c_str(), W_OK) == 0);  // the rename below asks only the folder
        int number = OpenNameless(folder + ".", mode);
        const bool isNameless = number >= 0;
        if (!isNameless) number = open(part.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
        CheckFile(number >= 0);
        File file(fdopen(number, "wb"));
        CheckFile(file != nullptr);
        isJpeg ? WriteJpeg(file.get(), picture, metadata) : WritePng(file.get(), picture, metadata);
        CheckFile(std::fflush(file.get()) == 0 && !std::ferror(file.get()));
        // A power cut could otherwise take the older one too. Some disks cannot be asked.
        if (isThere) CheckFile(fsync(number) == 0 || errno == EINVAL || errno == ENOTSUP);
        if (isNameless) CheckFile(GiveName(number, part));
        if (isThere) CopyRights(target, older, number);  // a file that is given away could not get a name
        CheckFile(std::fclose(file.release()) == 0);
        CheckFile(std::rename(part.c_str(), target.c_str()) == 0);
    } catch (const std::exception& error) {
        std::remove(part.c_str());
        throw std::runtime_error(path + ": " + error.what());
    }
}
