/*
 * Checks scaled settings against numbers worked out by hand, one test for each kind of setting.
 * Each test fills a setting, passes it through a helper that scales a copy, and compares the
 * fields. Fields that are no pixel counts, such as angles, opacities and identifiers, are compared
 * too, since they must come out unchanged.
 */
#include "pipeline/scale_task.h"

#include <gtest/gtest.h>

#include "effects/detail/noise.h"
#include "effects/detail/sharpness.h"
#include "effects/detail/sharpness_mask.h"
#include "geometry/crop_rotate.h"
#include "retouch/object.h"
#include "retouch/red_eye.h"
#include "retouch/spot.h"

namespace pixora {
namespace {

// Takes the setting by value, so the caller's object keeps the host's numbers and can be scaled
// again with another factor.
template <class T>
T Scaled(T setting, float fScale) {
    ScaleTaskInfo(setting, fScale);
    return setting;
}

TEST(ScaleTask, CropsAreCountedInPixelsOfTheBuffer) {
    CCropRotateSetting crop;
    static_cast<CropRegion&>(crop) = {30, 101, 98, 5999, 1};
    const auto scaled = [&](float fScale) {
        const CropRegion region = Scaled(crop, fScale);
        return std::tuple(region.fAngle, region.nLeft, region.nTop, region.nWidth, region.nHeight);
    };
    EXPECT_EQ(std::tuple(30.0f, 101, 98, 5999, 1), scaled(1));
    // 101 / 2 is 50.5 and rounds up to 51. The height of 1 would round to 0 at scale 4 and is held
    // at 1.
    EXPECT_EQ(std::tuple(30.0f, 51, 49, 3000, 1), scaled(2));
    EXPECT_EQ(std::tuple(30.0f, 25, 25, 1500, 1), scaled(4));
}

TEST(ScaleTask, SharpeningKeepsAVisibleRadius) {
    struct Case {
        float fRadius, fScale, sharpness, mask;
    };
    // Columns are radius, scale, and the radius expected without and with masks. 2 / 2 is 1 and is
    // lifted to 1.6; at scale 1 a radius of 1 stays, because nothing is touched.
    for (const Case& c : {Case{8, 2, 4, 4},
                          {2, 2, 1.6f, 1.6f},
                          {8, 4, 8.0f / 4 * 7 / 15 + 1.6f, 2},
                          {3.33f, 3.33f, 1.6f, 1.6f},
                          {1, 1, 1, 1}}) {
        CSharpenSetting sharpness;
        sharpness.fRadius = sharpness.fInfoRadius = c.fRadius;
        EXPECT_FLOAT_EQ(c.sharpness, Scaled(sharpness, c.fScale).fRadius);
        EXPECT_FLOAT_EQ(c.sharpness, Scaled(sharpness, c.fScale).fInfoRadius);
        CMaskSharpnessSettingArray mask;
        mask.vecMaskSetting.resize(2);
        // The second entry is the one checked, which shows that the loop goes past the first.
        mask.vecMaskSetting[1].fRadius = c.fRadius;
        EXPECT_FLOAT_EQ(c.mask, Scaled(mask, c.fScale).vecMaskSetting[1].fRadius);
    }
}

TEST(ScaleTask, RetouchingFindsItsPlace) {
    CRedEyeRecoverySetting eye;
    std::tie(eye.nCx, eye.nCy, eye.nMajor, eye.nMinor, eye.nOutMajor, eye.nOutMinor) =
        std::tuple(100, 61, 10, 8, 14, 12);
    eye.nDarkenLevel = 80;
    eye = Scaled(eye, 4);
    // 10 / 4 is 2.5 and becomes 3; 61 / 4 is 15.25 and becomes 15.
    EXPECT_EQ(std::tuple(25, 15, 3, 2, 4, 3, 80), std::tuple(eye.nCx, eye.nCy, eye.nMajor, eye.nMinor,
                                                             eye.nOutMajor, eye.nOutMinor, eye.nDarkenLevel));

    CSpotGenerateSetting spots;
    CSpotRemoveSetting& spot = spots.vecSpotSetting.emplace_back();
    std::tie(spot.nSrcX, spot.nSrcY, spot.nDstX, spot.nDstY, spot.nRadius, spot.nOpacity, spot.nFeather) =
        std::tuple(100, 200, 300, 402, 1, 90, 8);
    const CSpotRemoveSetting moved = Scaled(spots, 4).vecSpotSetting[0];
    // The radius of 1 survives as 1, while the feather goes from 8 to 2.
    EXPECT_EQ(std::tuple(25, 50, 75, 101, 1, 90, 2),
              std::tuple(moved.nSrcX, moved.nSrcY, moved.nDstX, moved.nDstY, moved.nRadius, moved.nOpacity,
                         moved.nFeather));

    CObjectGenerateSetting objects;
    // One width and one height are 1, to meet the lower limit in both rectangles.
    objects.vecMaskSetting.push_back({TASK_BRUSH, 7, 100, 200, 1, 40, 5, 300, 400, 40, 1, 6});
    const TrObjectInfo object = Scaled(objects, 4).vecMaskSetting[0];
    EXPECT_EQ(std::tuple(7, 25, 50, 1, 10, 5),
              std::tuple(object.nMaskID, object.nSelectX, object.nSelectY, object.nSelectWidth,
                         object.nSelectHeight, object.nReserved0));
    EXPECT_EQ(std::tuple(75, 100, 10, 1, 6), std::tuple(object.nShiftX, object.nShiftY, object.nShiftWidth,
                                                        object.nShiftHeight, object.nReserved1));
}

TEST(ScaleTask, NoiseKnowsHowMuchWasReduced) {
    CNoiseSetting noise;
    EXPECT_EQ(0.25f, Scaled(noise, 4).resize_ratio);
}

}  // namespace
}  // namespace pixora
