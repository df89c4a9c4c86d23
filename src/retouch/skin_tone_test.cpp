/*
 * Checks how the two skin tone settings are read and compared, and when the amount is dropped.
 */
#include "retouch/skin_tone.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(SkinTone, Setting) {
    ExpectSettingWorks<CSkinToneSetting>({.nRead = 44});
    // The 18 are the bytes of OriColor, 6, and of fRange, nDropperX and nDropperY, 4 each.
    ExpectSettingWorks<CSkinToneInfoSetting>({.nRead = 0, .nCompared = 18});
}

TEST(SkinTone, SameColoursHaveNoAmount) {
    TrTaskInfo info;
    info.skinToneSetting.fAmount = 50.0f;
    info.skinToneSetting.fTint = 5.0f;
    EXPECT_EQ(MakeSetting<CSkinToneSetting>(info)->fAmount, 0.0f);
    EXPECT_EQ(MakeSetting<CSkinToneSetting>(info)->fTint, 5.0f);
    info.skinToneSetting.DstColor[2] = 1;
    EXPECT_EQ(MakeSetting<CSkinToneSetting>(info)->fAmount, 50.0f);
}

}  // namespace
}  // namespace pixora
