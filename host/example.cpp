/*
 * Gathers the examples that other files register into one list sorted by name, and prepares the
 * sample photos they work on. Examples objects fill the list as they are constructed, so
 * AllExamples is complete only once all of them exist, as in main.
 */
#include "example.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

namespace pixora::host {
namespace {

// A static within the function exists from the first call on, whichever file registers first.
std::vector<Example>& Rows() {
    static std::vector<Example> rows;
    return rows;
}

}  // namespace

Examples::Examples(std::initializer_list<Example> rows, std::source_location where) {
    for (Example row : rows) {
        row.file = std::filesystem::path(where.file_name()).filename();
        Rows().insert(std::ranges::upper_bound(Rows(), row.name, {}, &Example::name), row);
    }
}

const std::vector<Example>& AllExamples() {
    return Rows();
}

std::string ProjectFile(const std::string& path) {
    return PROJECT_FOLDER + path;
}

Picture LoadSample(const Sample& sample, int longerSide) {
    const Picture original = ReadPicture(ProjectFile("samples/") + sample.file);
    const double scale = static_cast<double>(longerSide) / std::max(original.width, original.height);
    Picture photo = Resized(original, static_cast<int>(std::lround(original.width * scale)),
                            static_cast<int>(std::lround(original.height * scale)));
    if (sample.paint) sample.paint(photo);
    return photo;
}

void PaintDisc(Picture& picture, double x, double y, double radius, std::array<uint8_t, 3> rgb) {
    x *= picture.width;
    y *= picture.height;
    radius *= std::max(picture.width, picture.height);
    for (int row = std::max(0, int(y - radius)); row < std::min<double>(picture.height, y + radius + 1);
         ++row) {
        for (int column = 0; column < picture.width; ++column) {
            // Softens the rim over one pixel: full cover up to radius - 0.5, half at the radius,
            // none from radius + 0.5.
            const double cover = std::clamp(radius + 0.5 - std::hypot(column - x, row - y), 0.0, 1.0);
            uint8_t* const bgr = picture.Row(row) + column * 4;
            for (int c = 0; c < 3; ++c) bgr[c] = uint8_t(bgr[c] + cover * (rgb[2 - c] - bgr[c]) + 0.5);
        }
    }
}

}  // namespace pixora::host
