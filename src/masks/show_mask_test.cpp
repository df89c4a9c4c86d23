/*
 * Checks the generic setting behaviour of CShowMaskSetting, then its merge rule: one warp setting
 * takes in the masks of another, while a brush on either side makes MergeFrom answer E_INVALIDARG.
 * Showing builds settings of one mask that differ in red, so a test can tell whose colour is left.
 */
#include "masks/show_mask.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

CShowMaskSetting Showing(int32_t nMaskType, int32_t nMaskID, int32_t nRed) {
    CShowMaskSetting setting;
    setting.AddMask({nMaskType, nMaskID});
    setting.color.nMaskColorR = nRed;
    return setting;
}

TEST(ShowMask, Setting) {
    ExpectSettingWorks<CShowMaskSetting>({.nRead = 20});
}

TEST(ShowMask, OnlyWarpMasksAreShownTogether) {
    const CShowMaskSetting warp = Showing(MASK_TYPE_WARP, 2, 20);
    const CShowMaskSetting brush = Showing(MASK_TYPE_BRUSH, 3, 30);

    CShowMaskSetting setting = Showing(MASK_TYPE_WARP, 1, 10);
    EXPECT_EQ(setting.MergeFrom(&brush), E_INVALIDARG);
    // The refused merge must leave the mask list as it was.
    EXPECT_EQ(setting.vecMasks, (std::vector<MaskRef>{{MASK_TYPE_WARP, 1}}));
    EXPECT_EQ(setting.MergeFrom(&warp), S_OK);
    EXPECT_EQ(setting.vecMasks, (std::vector<MaskRef>{{MASK_TYPE_WARP, 1}, {MASK_TYPE_WARP, 2}}));
    EXPECT_EQ(setting.color.nMaskColorR, 20);

    setting = brush;
    EXPECT_EQ(setting.MergeFrom(&warp), E_INVALIDARG);
    EXPECT_EQ(setting.MergeFrom(nullptr), E_INVALIDARG);
    EXPECT_EQ(setting.vecMasks, (std::vector<MaskRef>{{MASK_TYPE_BRUSH, 3}}));
}

}  // namespace
}  // namespace pixora
