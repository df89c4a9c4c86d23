/*
 * Draws vignettes onto small made-up pictures and compares pixels with fixed values or with a
 * second way of drawing. WithVignette takes its picture by value and hands back the changed copy,
 * so a source can be used again. It makes the effect's data anew for each call, then applies it to
 * one rectangle.
 */
#include "geometry/vignette.h"

#include "pixel/pixel_testing.h"
#include "pixel/pixel_words.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;
using Picture = GuardedPlane<uint16_t>;
using Look = std::tuple<int32_t, int32_t, int32_t, int32_t, int32_t>;

Picture Filled(uint16_t red, uint16_t green, uint16_t blue) {
    Picture picture(400, 300);
    // i runs row by row: 401 is column 1 of row 1. The colour goes in as blue, green, red, the
    // order in which At counts its channels.
    for (int32_t i = 0; i < 400 * 300; ++i)
        AsWords(&picture.At(i % 400, i / 400))->SetColour(blue, green, red);
    return picture;
}

// Changes only the rectangle, if there is one.
Picture WithVignette(Picture picture, const Look& look, MVRECT rect = {}) {
    CVignetteSetting setting;
    setting.Look(setting) = look;
    CVignetteData data;
    const PixelBuffer all = BufferOf(picture.View());
    if (rect.IsEmpty()) rect = all.Rect();
    EXPECT_EQ(S_OK, CVignette().GenerateEffectData(setting, data));
    // The pixels are cut down to the rectangle, but the full size goes along with it, because the
    // shape depends on where the part lies in the whole picture.
    EXPECT_EQ(S_OK, CVignette().ApplyVignette(all.Sub(rect), {all.nWidth, all.nHeight, rect}, setting, data));
    return picture;
}

TEST(Vignette, Setting) {
    ExpectSettingWorks<CVignetteSetting>({.nRead = 44, .nCompared = 20});
}

TEST(Vignette, OnlyTheMidpointShapesTheMaskCurve) {
    const CVignetteSetting setting;
    CVignetteSetting other;
    other.nAmount = 50;
    other.nFeather = 20;
    EXPECT_TRUE(setting.IsEqualParam(&other));
    other.nMidpoint = 1;
    EXPECT_FALSE(setting.IsEqualParam(&other));
}

TEST(Vignette, Shapes) {
    const struct {
        Look look;
        int32_t x, y, value;
    } kCases[] = {
        {{-100, 50, 50, 0, 1}, 199, 149, 65535},   {{-100, 50, 50, 0, 1}, 350, 149, 61420},
        {{-100, 50, 50, 0, 1}, 399, 149, 33667},   {{-100, 50, 50, 0, 1}, 0, 0, 1045},
        {{-100, 50, 50, 100, 1}, 399, 149, 13405}, {{-100, 50, 50, 100, 1}, 199, 0, 54712},
        {{-100, 50, 50, -60, 1}, 330, 240, 65535}, {{-100, 50, 50, -60, 1}, 0, 0, 2195},
        {{-60, 30, 70, 0, 1}, 0, 0, 24771},
    };
    const Picture white = Filled(65535, 65535, 65535);
    for (const auto& [look, x, y, value] : kCases) EXPECT_NEAR(value, WithVignette(white, look).At(x, y), 2);
}

// At the corner, mode 1 with -60 multiplies by about 0.2595, so 30000 becomes 7785. With 60 it
// shrinks the distance to 65535 by the same factor: 35535 becomes about 9221, which gives 56314,
// within the tolerance of 2.
TEST(Vignette, Styles) {
    const struct {
        int32_t nAmount, nMode, red, green, blue;
    } kCases[] = {{-60, 0, 15832, 10514, 5195},
                  {60, 0, 47186, 34927, 22667},
                  {-60, 1, 7785, 5190, 2595},
                  {60, 1, 56313, 53718, 51123},
                  {60, 2, 30000, 20000, 10000}};
    for (const auto& [amount, mode, red, green, blue] : kCases) {
        Picture result = WithVignette(Filled(30000, 20000, 10000), {amount, 50, 0, 0, mode});
        EXPECT_NEAR(red, result.At(0, 0, 2), 2);
        EXPECT_NEAR(green, result.At(0, 0, 1), 2);
        EXPECT_NEAR(blue, result.At(0, 0, 0), 2);
    }
}

TEST(Vignette, PartsMakeTheWhole) {
    for (const auto& [width, height] : {std::pair{301, 153}, {149, 160}, {700, 5}}) {
        const Picture source = Picture(width, height).FillWithNoise();
        for (const Look& look : {Look{-80, 20, 60, -70, 0}, {70, 60, 90, 40, 1}}) {
            // The four rectangles cover the picture once, without overlap; edges at 1 and 3 do not
            // line up with a shape of half size.
            Picture parts = WithVignette(source, look, {0, 0, width, 3});
            parts = WithVignette(parts, look, {0, 3, 1, height});
            parts = WithVignette(parts, look, {1, 3, 70, height});
            parts = WithVignette(parts, look, {70, 3, width, height});
            // Without the comparison with the source, a vignette that does nothing would pass.
            EXPECT_TRUE(parts.GuardsIntact() && parts != source);
            ExpectSameInEveryWay([&] { return WithVignette(source, look) == parts; });
        }
    }
}

}  // namespace
}  // namespace pixora
