/*
 * Paints upright colour stripes at full and at half size, hands both pictures to a desk and reads
 * back the colour it renders at a place. A test calls Edit to choose effect version 8 and change
 * the task, then RenderAt. Without Edit the task keeps the version it has.
 */
#pragma once

#include "effects/colour/colour_testing.h"
#include "pictures_testing.h"

namespace pixora::host {

// A photo in the working space, of upright stripes that are equally wide.
class Stripes {
public:
    explicit Stripes(const std::vector<testing::Rgb>& colours, int32_t width = 300, int32_t height = 100)
        : m_pictures{Paint(colours, width, height), Paint(colours, (width + 1) / 2, (height + 1) / 2)},
          desk(SourceOf(m_pictures[kFull]), SourceOf(m_pictures[kHalf]), Variants().front()) {}

    Editor& Edit(Size size = kFull) {
        desk[size].task.eEffectVersion = EFFECT_VERSION_8;
        return desk[size];
    }

    static testing::Rgb At(const HostPicture& picture, int32_t x, int32_t y) {
        return testing::ColourAt(PixelOf(picture, x, y));
    }
    testing::Rgb RenderAt(Place place, Size size = kFull) {
        return At(desk.Render(size), desk[size].BufferX(place.x), desk[size].BufferY(place.y));
    }

private:
    static Picture Paint(const std::vector<testing::Rgb>& colours, int32_t width, int32_t height) {
        Picture picture{.width = width, .height = height, .bits = 16};
        picture.Allocate();
        auto* sample = reinterpret_cast<uint16_t*>(picture.Row(0));
        for (int32_t i = 0; i < width * height; ++i) {
            // Column x takes colour x * size / width, so stripes may differ by a column: 10
            // columns of 3 colours split into 4, 3 and 3. The list must not be empty.
            const auto [red, green, blue] = colours[i % width * colours.size() / width];
            sample = std::ranges::copy(std::array{blue, green, red, i % 65536}, sample).out;
        }
        return picture;
    }
    static Source SourceOf(const Picture& picture) {
        Source source(picture);
        std::get<BufferData>(source.given).eColorSpace = ROMMRGB_SPACE;
        return source;
    }

    // Must stay above desk, whose initialiser reads both pictures: members are built in order of
    // declaration.
    const Picture m_pictures[2];

public:
    Desk desk;
};

}  // namespace pixora::host
