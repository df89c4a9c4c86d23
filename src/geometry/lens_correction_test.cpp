/*
 * Checks the lens correction against known places, and a part of a picture against the whole. Most
 * tests use a source whose samples tell where they were read, so that the geometry can be seen in
 * the colours of the result. The helper that renders gives the engine only the source rectangle
 * the model asks for, so a rectangle that is too small shows up as wrong pixels. Masks are held
 * against the rendered picture and then moved back.
 */
#include "geometry/lens_correction.h"

#include "geometry/lens_model.h"
#include "geometry/lens_testing.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;
using Picture = GuardedPlane<uint16_t>;

// Red and blue tell the column at which a pixel was read, green the row.
Picture Ramp() {
    // With 100 a pixel, the largest value is 39900 and fits 16 bits, and a result of 31808 means
    // that column 318.08 was read.
    Picture ramp(400, 300);
    for (int32_t y = 0; y < 300; ++y) {
        for (int32_t x = 0; x < 400; ++x) {
            ramp.At(x, y, 0) = ramp.At(x, y, 2) = 100 * x;
            ramp.At(x, y, 1) = 100 * y;
        }
    }
    return ramp;
}

// A rectangle of the corrected picture, made from no more than the model asks for.
Picture Corrected(Picture& source, const CLensCorrectSetting& setting, MVRECT rect = {},
                  int32_t nBoundary = 65535) {
    PixelBuffer in = BufferOf(source.View());
    in.nChannelBoundary = nBoundary;
    // An empty rectangle stands for the whole picture.
    if (rect.IsEmpty()) rect = in.Rect();
    const MVRECT read = LensModel(setting, in.nWidth, in.nHeight).GetSrcROI(rect);
    Picture result(rect.Width(), rect.Height());
    EXPECT_EQ(S_OK, CLensCorrect().ApplyLensCorrect(in.Sub(read), BufferOf(result.View()), setting, in.nWidth,
                                                    in.nHeight, read, rect));
    EXPECT_TRUE(result.GuardsIntact());
    return result;
}

TEST(LensCorrection, Setting) {
    ExpectSettingWorks<CLensCorrectSetting>({.nRead = 372});
}

TEST(LensCorrection, NoEffectWithoutAmountsAndCurves) {
    EXPECT_TRUE(CLensCorrectSetting().IsNoEffect());

    CLensCorrectSetting setting;
    // Neither the second profile nor a weight alone counts as an effect. One coefficient in the
    // first profile does, and so does a single amount other than 0, as below.
    setting.params2.distortion.dK1 = 1.0;
    setting.params1.distortion.dWeight = 1.0;
    EXPECT_TRUE(setting.IsNoEffect());
    setting.params1.vignetting.dK3 = 0.1;
    EXPECT_FALSE(setting.IsNoEffect());

    CLensCorrectSetting manual;
    manual.nChromaticBlue = -1;
    EXPECT_FALSE(manual.IsNoEffect());
}

TEST(LensCorrection, ReadsWhereTheLensSays) {
    CLensCorrectSetting blended = ProfiledLens();
    blended.params1.distortion.dWeight = 0.7;
    blended.params2.distortion = {.dK1 = -0.02, .dWeight = 0.3};
    blended.params1.dRadiusScaleNum = 2;
    blended.params1.dRadiusScaleDen = 3;
    const struct {
        CLensCorrectSetting setting;
        // Blue follows red unless given, since most lenses here move all colours alike.
        int32_t x, y, red, green, blue = red;
    } kCases[] = {
        {ManualLens(50), 300, 200, 31808, 20907},
        {ManualLens(50), 200, 5, 32768, 32768},
        {ManualLens(-50), 300, 200, 28192, 19093},
        {ManualLens(0, 40), 300, 200, 29386, 19826},
        {ManualLens(0, 40, -25), 300, 200, 29005, 19498},
        {ManualLens(0, 0, 0, 100, 0), 300, 200, 29956, 20000, 30000},
        {ManualLens(0, 0, 0, 0, 100), 300, 200, 30000, 20000, 30044},
        {ProfiledLens(), 300, 200, 29496, 19744},
        {ProfiledLens(0.05, 0), 300, 200, 30077, 20033},
        {blended, 300, 200, 29793, 19896},
        {LensWithAllStages(), 100, 60, 6221, 2800},
    };
    // The first case reads column 318.08 and row 209.07 for pixel (300, 200). The second lands
    // outside the source and gives the middle grey 32768. The two cases with only red or only blue
    // changed move that colour by 0.44 of a column and leave the others at 300 and 200.
    Picture ramp = Ramp();
    for (const auto& c : kCases) {
        Picture result = Corrected(ramp, c.setting);
        EXPECT_NEAR(c.red, result.At(c.x, c.y, 2), 2);
        EXPECT_NEAR(c.green, result.At(c.x, c.y, 1), 2);
        EXPECT_NEAR(c.blue, result.At(c.x, c.y, 0), 2);
    }
}

TEST(LensCorrection, AProfileWithoutRootsInTheCornersDoesNotFold) {
    Picture ramp = Ramp();
    Picture result = Corrected(ramp, ProfiledLens(-0.3, 0));
    // Walks both diagonals from the left edge to the right in steps of 4 columns and 3 rows. The
    // column read must grow with each step; if the picture folded over near a corner, it would go
    // back.
    for (int32_t i = 1; i < 100; ++i) {
        EXPECT_GT(result.At(4 * i, 3 * i, 2), result.At(4 * i - 4, 3 * i - 3, 2));
        EXPECT_GT(result.At(4 * i, 299 - 3 * i, 2), result.At(4 * i - 4, 302 - 3 * i, 2));
    }
}

TEST(LensCorrection, LiftsDarkCornersUpToTheBoundary) {
    Picture grey(400, 300);
    for (int32_t y = 0; y < 300; ++y) std::fill_n(&grey.At(0, y), 4 * 400, 20000);
    Picture result = Corrected(grey, WithDarkCorners());
    // The gain grows towards the corner: 1.13 at this pixel and 1.8 in the corner itself. Alpha
    // keeps its 20000.
    EXPECT_NEAR(22608, result.At(300, 200, 1), 2);
    EXPECT_NEAR(36000, result.At(399, 0, 2), 2);
    EXPECT_EQ(20000, result.At(399, 0, 3));

    Picture limited = Corrected(grey, WithDarkCorners(ManualLens(50)), {}, 30001);
    // Lifted samples stop at the boundary of 30001. The grey outside the source is half of that,
    // rounded up to 15001, whereas alpha there is 65535 whatever the boundary.
    EXPECT_EQ(30001, limited.At(0, 0, 0));
    EXPECT_EQ(15001, limited.At(200, 5, 0));
    EXPECT_EQ(65535, limited.At(200, 5, 3));
}

TEST(LensCorrection, ARegionHasTheBytesOfTheWhole) {
    CLensCorrectSetting fringes = WithDarkCorners(LensWithAllStages(100, -100));
    fringes.params1.chromaticRed.dK1 = 0.1;
    fringes.params1.chromaticBlue.dK2 = -0.1;
    // Noise, so that a read shifted by even one pixel changes the bytes.
    Picture source = Picture(263, 251).FillWithNoise();
    for (const auto& setting :
         {fringes, ManualLens(0, 100, 100), ManualLens(-400), ManualLens(100, 0, 0, -100),
          ProfiledLens(2, -1), ProfiledLens(-0.3, 0), WithDarkCorners()}) {
        Picture whole = Corrected(source, setting);
        std::minstd_rand random(1);
        for (int i = 0; i < 60; ++i) {
            // Every third rectangle is a single pixel; the others have sides of up to 90, cut off
            // at the border. The fixed seed gives the same rectangles in each run.
            const int32_t left = random() % 263, top = random() % 251, side = i % 3 ? random() % 90 + 1 : 1;
            const MVRECT rect{left, top, std::min(left + side, 263), std::min(top + side, 251)};
            Picture part = Corrected(source, setting, rect);
            for (int32_t y = 0; y < rect.Height(); ++y) {
                // Compares whole pixels, four samples of two bytes each.
                ASSERT_EQ(0, std::memcmp(&part.At(0, y), &whole.At(left, top + y), 8 * rect.Width()))
                    << setting.nDistortion << ": " << left << ", " << top << ", " << side;
            }
        }
    }
    ExpectSameInEveryWay([&] { return Corrected(source, fringes); });
}

TEST(LensCorrection, AMaskLiesOnTheSameThingsAsTheRender) {
    const CLensCorrectSetting setting = LensWithAllStages();
    const auto describe = [](GuardedPlane<uint8_t>& mask) {
        const auto view = mask.View();
        return BufferData{{view.first}, {view.width, view.height, static_cast<int32_t>(view.stride)}};
    };
    GuardedPlane<uint8_t> columns(400, 300, 1), moved(400, 300, 1, 12), other(400, 299, 1);
    // Two columns share a value, from 1 to 200. None is 0, as that marks places outside.
    for (int32_t i = 0; i < 400 * 300; ++i) columns.At(i % 400, i / 400) = 1 + i % 400 / 2;
    const CLensCorrect engine;
    ASSERT_EQ(S_OK, engine.ApplyLensCorrectMask(describe(columns), setting, LENS_TO_SOURCE, describe(moved)));
    Picture ramp = Ramp();
    Picture rendered = Corrected(ramp, setting);
    for (int32_t y = 0; y < 300; ++y) {
        for (int32_t x = 0; x < 400; ++x) {
            // An alpha of 65535 marks what the render found outside the source, and the mask must
            // be 0 there.
            if (rendered.At(x, y, 3) == 65535) {
                ASSERT_EQ(0, moved.At(x, y));
            } else if (moved.At(x, y)) {
                // Red / 200 is half the column. If column 100.4 was read, that is 50.2, while the
                // nearest mask byte is 1 + 50 = 51, less 0.75 is 50.25. Pairing the columns and
                // taking the nearest one each cost up to 0.25, so 0.6 leaves a little room.
                ASSERT_NEAR(rendered.At(x, y, 2) / 200.0, moved.At(x, y) - 0.75, 0.6);
            }
        }
    }
    // Moves the mask back in place, with the same buffer as input and output.
    ASSERT_EQ(S_OK,
              engine.ApplyLensCorrectMask(describe(moved), setting, LENS_TO_DESTINATION, describe(moved)));
    // Stays away from the sides, where the first pass may have lost columns. One step of the value
    // is two columns.
    for (int32_t x = 60; x < 340; ++x) EXPECT_NEAR(columns.At(x, 120), moved.At(x, 120), 1);
    EXPECT_TRUE(moved.GuardsIntact());

    EXPECT_EQ(E_INVALIDARG,
              engine.ApplyLensCorrectMask(describe(columns), setting, LENS_TO_SOURCE, describe(other)));
    EXPECT_EQ(E_POINTER, engine.ApplyLensCorrectMask({}, setting, LENS_TO_SOURCE, describe(other)));
    // Neither refused call, one for the missing row and one for the missing input, may write to
    // the output.
    EXPECT_TRUE(other == GuardedPlane<uint8_t>(400, 299, 1));
}

}  // namespace
}  // namespace pixora
