/*
 * Pins down how LensGeometry moves points, circles and arrows between a picture and its corrected
 * form. Fixed numbers check single points, a trip to the source and back checks that the two
 * directions undo each other, and the crop is compared with known rectangles and then walked pixel
 * by pixel. Each geometry is built for one lens and one picture size.
 */
#include "geometry/lens_model.h"

#include <gtest/gtest.h>

#include "geometry/lens_testing.h"

namespace pixora {
namespace {

using namespace testing;

// Takes the point by value, so MapPoint changes a copy and the caller's point stays as it was.
WarpPoint Mapped(const LensGeometry& lens, LensDirection direction, WarpPoint point) {
    lens.MapPoint(direction, point);
    return point;
}

TEST(LensModel, MovesPointsWithTheirCirclesAndArrows) {
    const LensGeometry lens(LensWithAllStages(), 400, 300);
    const WarpPoint circle = Mapped(lens, LENS_TO_DESTINATION, {300, 200, 20});
    EXPECT_EQ(std::tuple(297, 199, 22), std::tie(circle.nX, circle.nY, circle.nRadius));
    // With a length and an angle the radius stays 20, while the same point without them grew to
    // 22.
    const WarpPoint arrow = Mapped(lens, LENS_TO_DESTINATION, {300, 200, 20, 50, 30});
    EXPECT_EQ(20, arrow.nRadius);
    EXPECT_NEAR(61.6, arrow.fLength, 0.1);
    EXPECT_NEAR(29.6, arrow.fAngle, 0.1);
    const WarpPoint back = Mapped(lens, LENS_TO_SOURCE, {300, 200});
    EXPECT_EQ(std::tuple(303, 201, -1), std::tie(back.nX, back.nY, back.nRadius));

    // Seen from the centre at (3000, 2000) the point moves outwards, from 2800 to 2820 across and
    // from 1900 to 1913 down.
    const WarpPoint far = Mapped({ProfiledLens(-0.05, 0), 6000, 4000}, LENS_TO_DESTINATION, {5800, 3900});
    EXPECT_EQ(std::tuple(5820, 3913), std::tie(far.nX, far.nY));
    EXPECT_EQ(20, Mapped({ManualLens(-150), 400, 300}, LENS_TO_DESTINATION, {200, 150, 10}).nRadius);
}

TEST(LensModel, EveryArrowOfAGradientTurns) {
    const LensGeometry lens(ManualLens(50), 400, 300);
    // A length of 0 has to stay 0 while its angle still turns, and an angle of -1 has to end where
    // 359 does.
    WarpPoint hard{300, 200, -1, 0, 30}, backwards{300, 200, -1, 50, -1};
    lens.MapArrow(LENS_TO_DESTINATION, hard);
    lens.MapArrow(LENS_TO_DESTINATION, backwards);
    EXPECT_EQ(0, hard.fLength);
    EXPECT_NEAR(29.8, hard.fAngle, 0.3);
    EXPECT_NEAR(Mapped(lens, LENS_TO_DESTINATION, {300, 200, -1, 50, 359}).fAngle, backwards.fAngle, 0.001);
}

TEST(LensModel, PointsComeBack) {
    for (const auto& setting : {LensWithAllStages(), ManualLens(-100, -100, 60), ManualLens(100),
                                ProfiledLens(-0.3, 0), ProfiledLens(0.05, 0), ProfiledLens(-0.6, 0.15)}) {
        const LensGeometry lens(setting, 401, 300);
        for (int32_t y = 0; y < 300; y += 7) {
            for (int32_t x = 0; x < 401; x += 5) {
                const LensPoint<> source = lens.Map(LENS_TO_SOURCE, x, y);
                // Some output pixels look beyond the source. Only those that land inside it have
                // to come back.
                if (source.x < 0 || source.x > 400 || source.y < 0 || source.y > 299) continue;
                const LensPoint<> back = lens.Map(LENS_TO_DESTINATION, source.x, source.y);
                // The message adds the other coordinate, as the failed comparison prints only its
                // own.
                ASSERT_NEAR(x, back.x, 0.01) << y;
                ASSERT_NEAR(y, back.y, 0.01) << x;
            }
        }
    }
}

TEST(LensModel, TheCropShowsOnlyTheSource) {
    const struct {
        CLensCorrectSetting setting;
        int32_t nWidth, nHeight;
        CropRect crop;
    } kCases[] = {
        {ManualLens(50), 400, 300, {30, 23, 339, 253}},
        {ManualLens(0, 40), 300, 400, {35, 46, 229, 307}},
        {ManualLens(0, 0, 45), 1800, 200, {222, 26, 1355, 147}},
        {ManualLens(-50, 0, 0, 0, 0, ProfiledLens()), 400, 300, {0, 0, 400, 300}},
        {ManualLens(50), 3, 3, {0, 0, 3, 3}},
        {ManualLens(50), 8000, 5, {0, 0, 8000, 5}},
    };
    for (const auto& [setting, width, height, expected] : kCases) {
        const CropRect crop = LensGeometry(setting, width, height).GetCropRegion();
        EXPECT_EQ(std::tie(expected.x, expected.y, expected.width, expected.height),
                  std::tie(crop.x, crop.y, crop.width, crop.height));
    }
    // The vertical amount runs against the other two, from 120 down to -80.
    for (int32_t amount = -100; amount <= 100; amount += 5) {
        for (const auto& [width, height] : {std::pair{900, 60}, {61, 400}, {9, 8}}) {
            const LensGeometry lens(ManualLens(amount, 20 - amount, amount), width, height);
            const CropRect crop = lens.GetCropRegion();
            ASSERT_TRUE(crop.width >= 1 && crop.height >= 1);
            ASSERT_TRUE(
                Contains({0, 0, width, height}, {crop.x, crop.y, crop.x + crop.width, crop.y + crop.height}));
            // One counter walks the crop row by row: in a crop 100 wide, 250 is column 50 of row
            // 2.
            for (int32_t i = 0; i < crop.width * crop.height; ++i) {
                const LensPoint<> p =
                    lens.Map(LENS_TO_SOURCE, crop.x + i % crop.width, crop.y + i / crop.width);
                // Less than one pixel beyond the edge is allowed: for a width of 9, anything
                // between -1 and 9 passes, though the last column is 8.
                ASSERT_TRUE(p.x > -1 && p.x < width && p.y > -1 && p.y < height) << amount << ", " << width;
            }
        }
    }
}

}  // namespace
}  // namespace pixora
