#include "effects/tone/dodge_burn.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(DodgeBurn, Setting) {
    // Both slots with their masks
    ExpectSettingWorks<CMaskDodgeBurnSettingArray>({.nRead = 48, .nCompared = 32});
}

TEST(DodgeBurn, TakesOnlySlotsWithAMask) {
    TrTaskInfo info;
    EXPECT_TRUE(MakeSetting<CMaskDodgeBurnSettingArray>(info)->vecMaskSetting.empty());

    info.dodgeBurnSetting.burn = {2.0, 0.0, {TASK_BRUSH, 7}};
    const auto burn = MakeSetting<CMaskDodgeBurnSettingArray>(info);
    ASSERT_EQ(burn->vecMaskSetting.size(), 1u);
    EXPECT_EQ(burn->vecMaskSetting[0].nType, BURN);
    EXPECT_EQ(burn->Mask(0).nMaskType, MASK_TYPE_BRUSH);

    TrTaskInfo answer;
    EXPECT_EQ(burn->GetTrTaskInfo(answer), S_OK);
    EXPECT_EQ(answer.dodgeBurnSetting.dodge.mask.nMaskID, -1);
    EXPECT_EQ(answer.dodgeBurnSetting.burn.mask.nMaskID, 7);

    std::swap(info.dodgeBurnSetting.dodge, info.dodgeBurnSetting.burn);
    EXPECT_FALSE(burn->IsEqual(MakeSetting<CMaskDodgeBurnSettingArray>(info).get()));
}

}  // namespace
}  // namespace pixora
