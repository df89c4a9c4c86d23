/*
 * Checks both versions of the vignette after the crop on small pictures with guarded memory.
 * RowsOf presents a plane as the host's rows and Apply renders it with a new shape. The tests
 * compare one corner pixel with fixed colours, then the formats with each other, and last a shape
 * reused through many changes with one drawn from nothing.
 */
#include "geometry/post_vignette.h"

#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;

// The rows point into the picture, which has to outlive them.
template <class Sample>
HostRows RowsOf(GuardedPlane<Sample>& picture, ColorSpace space) {
    const auto view = picture.View();
    const PixelFormat format = sizeof(Sample) == 2 ? PF_BGRA64 : view.step == 4 ? PF_BGRA32 : PF_BGR24;
    // The view counts its stride in samples and the host in bytes: 1600 samples of 16 bits become
    // 3200.
    return BufferData{{reinterpret_cast<uint8_t*>(view.first)},
                      {.nWidth = view.width,
                       .nHeight = view.height,
                       .nStride = static_cast<int32_t>(view.stride * sizeof(Sample)),
                       .ePixelFormat = format,
                       .eColorSpace = space}};
}

void Apply(int32_t nVersion, int32_t nAmount, int32_t nFeather, const HostRows& from, const HostRows& to) {
    CVignetteSetting setting;
    // Midpoint 50, roundness 0 and mode 2. The mode has no effect here, as neither version reads
    // it.
    setting.Look(setting) = std::tuple(nAmount, 50, nFeather, 0, 2);
    const PicturePart part{from.nWidth, from.nHeight, from.Rect()};
    PostVignetteShape shape;
    EXPECT_EQ(S_OK, nVersion == 6 ? CVignette6().ApplyPostVignette(from, part, setting, to, shape)
                                  : CPostVignette().ApplyPostVignette(from, part, setting, to, shape));
}

using Rgb = std::array<int32_t, 3>;

template <class Sample>
void ExpectCorner(int32_t nVersion, int32_t nAmount, ColorSpace space, Rgb colour, Rgb expected) {
    GuardedPlane<Sample> picture(400, 300);
    // Colours are listed as red, green, blue but stored as blue, green, red, hence 2 - c.
    for (int c = 0; c < 3; ++c) picture.At(0, 0, 2 - c) = static_cast<Sample>(colour[c]);
    // Source and destination are one picture, so this also covers rendering in place.
    Apply(nVersion, nAmount, 0, RowsOf(picture, space), RowsOf(picture, space));
    for (int c = 0; c < 3; ++c) {
        EXPECT_NEAR(expected[c], picture.At(0, 0, 2 - c), 1) << "version " << nVersion << ", " << nAmount;
    }
}

TEST(PostVignette, Styles) {
    // The channels start 10000 apart and stay evenly spaced: 4335 apart when darkened, 9197 when
    // lightened, where red just reaches 65535.
    ExpectCorner<uint16_t>(6, -60, ROMMRGB_SPACE, {30000, 20000, 10000}, {12738, 8403, 4068});
    ExpectCorner<uint16_t>(6, 60, ROMMRGB_SPACE, {30000, 20000, 10000}, {65535, 56338, 47141});
    ExpectCorner<uint8_t>(6, 60, ROMMRGB_SPACE, {255, 255, 255}, {255, 255, 255});
    const struct {
        int32_t nVersion, nAmount;
        Rgb expected;
    } kCases[] = {{6, -60, {136, 100, 64}},
                  {6, 60, {255, 241, 218}},
                  {3, -60, {118, 88, 57}},
                  {3, 60, {244, 226, 214}}};
    // All three calls expect the same numbers: 8-bit samples count as 8-bit sRGB under either
    // name, and 16-bit ones do if they are called SRGB_SPACE, so 200 means the same in each.
    for (const auto& [version, amount, expected] : kCases) {
        ExpectCorner<uint8_t>(version, amount, SRGB_SPACE, {200, 150, 100}, expected);
        ExpectCorner<uint8_t>(version, amount, SRGB64_SPACE, {200, 150, 100}, expected);
        ExpectCorner<uint16_t>(version, amount, SRGB_SPACE, {200, 150, 100}, expected);
    }
}

TEST(PostVignette, KeepsTheMiddleAndAlphaInEveryFormat) {
    auto source = GuardedPlane<uint8_t>(203, 151).FillWithNoise();
    for (const int32_t version : {3, 6}) {
        const auto render = [&](int32_t channels) {
            GuardedPlane<uint8_t> result(203, 151, channels);
            Apply(version, 80, 40, RowsOf(source, SRGB_SPACE), RowsOf(result, SRGB_SPACE));
            return result;
        };
        auto four = render(4), three = render(3);
        // Nothing may be written outside the picture, with four channels or with three.
        EXPECT_TRUE(four.GuardsIntact() && three.GuardsIntact());
        for (int32_t y = 0; y < 151; ++y) {
            for (int32_t x = 0; x < 203; ++x) {
                ASSERT_EQ(source.At(x, y, 3), four.At(x, y, 3));
                // Dropping alpha must not change the colours: the first three bytes of each pixel
                // agree.
                ASSERT_EQ(0, std::memcmp(&four.At(x, y), &three.At(x, y), 3));
            }
        }
        // Columns 50 to 149 of the middle row, four bytes each, have to come through untouched.
        EXPECT_EQ(0, std::memcmp(&source.At(50, 75), &four.At(50, 75), 4 * 100));
        testing::ExpectSameInEveryWay([&] { return render(4); });
    }
}

TEST(PostVignette, AKeptShapeFollowsItsOwnSlidersAndThePart) {
    auto source = GuardedPlane<uint8_t>(203, 151).FillWithNoise();
    const HostRows rows = RowsOf(source, SRGB_SPACE);
    PostVignetteShape kept;
    const auto render = [&](const CVignetteSetting& setting, int32_t nWidth, PostVignetteShape& shape) {
        GuardedPlane<uint8_t> result(203, 151);
        EXPECT_EQ(S_OK, CPostVignette().ApplyPostVignette(rows, {nWidth, 151, rows.Rect()}, setting,
                                                          RowsOf(result, SRGB_SPACE), shape));
        return result;
    };
    CVignetteSetting setting;
    // Each slider keeps its 40 while the next one is moved, and the kept shape goes through all
    // the changes in turn.
    for (int32_t* const slider :
         {&setting.nAmount, &setting.nMidpoint, &setting.nFeather, &setting.nRoundness}) {
        *slider = 40;
        // The rows stay 203 wide, so with 300 they are the left part of a wider picture and need
        // another mask.
        for (const int32_t width : {203, 300}) {
            PostVignetteShape fresh;
            EXPECT_TRUE(render(setting, width, kept) == render(setting, width, fresh));
        }
    }
}

}  // namespace
}  // namespace pixora
