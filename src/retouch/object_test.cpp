/*
 * Checks how object records gather in one setting and what becomes of their geometry. A record is
 * put into a TrTaskInfo, turned into a setting and merged, cut to the picture, or scaled to a
 * preview, and the numbers that come out are compared.
 */
#include "retouch/object.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Object, Setting) {
    ExpectSettingWorks<CObjectGenerateSetting>({.nRead = 0, .nCompared = 52}, [](TrTaskInfo& info) {
        FillRecord(info, &TrTaskInfo::objectSetting);
    });
}

TEST(Object, ReplacesTheObjectOfTheSameMask) {
    TrTaskInfo info;
    const auto make = [&info](int32_t nMaskType, int32_t nMaskID, int32_t nShiftX) {
        info.objectSetting.nMaskTaskID = nMaskType;
        info.objectSetting.nMaskID = nMaskID;
        info.objectSetting.nShiftX = nShiftX;
        return MakeSetting<CObjectGenerateSetting>(info);
    };
    const auto objects = make(TASK_BRUSH, 1, 10);
    EXPECT_EQ(objects->vecMaskSetting[0].nMaskTaskID, TASK_BRUSH);
    // The mask decides where a merged record goes. The gradient with ID 1 is a new mask and is
    // added at the end, while the brush with ID 1 is known already, under its task or its mask
    // type, and takes the place at the front with shift 30.
    EXPECT_EQ(objects->MergeFrom(make(TASK_GRADIENT, 1, 20).get()), S_OK);
    EXPECT_EQ(objects->MergeFrom(make(MASK_TYPE_BRUSH, 1, 30).get()), S_OK);
    EXPECT_EQ(objects->MergeFrom(nullptr), E_INVALIDARG);

    ASSERT_EQ(objects->vecMaskSetting.size(), 2u);
    EXPECT_EQ(objects->vecMaskSetting[0].nShiftX, 30);
    EXPECT_EQ(objects->vecMaskSetting[1].nShiftX, 20);
    EXPECT_EQ(objects->vecMasks, (std::vector<MaskRef>{{MASK_TYPE_BRUSH, 1}, {MASK_TYPE_GRADIENT, 1}}));
}

TEST(Object, WrinklesHaveTheirOwnRecord) {
    TrTaskInfo info;
    // The task ID picks the record: objectSetting stays untouched here, and mask 4 comes from
    // wrinkleSetting.
    info.eTaskID = TASK_WRINKLE_REMOVE;
    info.wrinkleSetting.nMaskID = 4;
    EXPECT_EQ(MakeSetting<CObjectGenerateSetting>(info)->vecMasks.at(0).nMaskID, 4);
}

TEST(Object, RectanglesKeepWhatLandsInThePicture) {
    TrObjectInfo object{.nSelectX = 11,
                        .nSelectY = 11,
                        .nSelectWidth = 18,
                        .nSelectHeight = 18,
                        .nShiftX = 111,
                        .nShiftY = 11};
    ObjectRecord record;
    ASSERT_EQ(S_OK, GetObjectROI(object, {0, 0, 120, 100}, record));
    // The selection from 11 to 29 grows by one pixel to 10 to 30. Moved, it would reach from 110
    // to 130, but the picture ends at 120, so source and destination both lose their right 10
    // columns.
    EXPECT_EQ((PatchRects{{10, 10, 20, 30}, {110, 10, 120, 30}}), record.Rects());

    object = {.nSelectX = 10,
              .nSelectY = 10,
              .nSelectWidth = 20,
              .nSelectHeight = 20,
              .nShiftX = 10,
              .nShiftY = 10,
              .bFillSelection = 1,
              .fScale = 2};
    ASSERT_EQ(S_OK, GetObjectROI(object, {0, 0, 100, 100}, record));
    // At scale 2 the source is 42 pixels wide for a destination of 21, and here the two overlap.
    EXPECT_EQ((PatchRects{{0, 0, 42, 42}, {10, 10, 31, 31}}), record.Rects());
}

TEST(Object, IsFoundOnAPreview) {
    CObjectGenerateSetting objects;
    objects.vecMaskSetting.push_back({TASK_BRUSH, 7, 100, 200, 1, 40, 5, 300, 400, 40, 1, 6});
    const TrObjectInfo object = Scaled(objects, 4).vecMaskSetting[0];
    // Places and sizes are divided by 4, so 100 becomes 25 and 40 becomes 10. A width of 1 stays 1
    // instead of vanishing, and the mask ID and the reserved values are not scaled.
    EXPECT_EQ(std::tuple(7, 25, 50, 1, 10, 5),
              std::tuple(object.nMaskID, object.nSelectX, object.nSelectY, object.nSelectWidth,
                         object.nSelectHeight, object.nReserved0));
    EXPECT_EQ(std::tuple(75, 100, 10, 1, 6), std::tuple(object.nShiftX, object.nShiftY, object.nShiftWidth,
                                                        object.nShiftHeight, object.nReserved1));
}

}  // namespace
}  // namespace pixora
