#include "effects/colour/colour_splash.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(ColourSplash, Setting) {
    ExpectSettingWorks<CColorsplashSetting>({.nRead = 29});
    ExpectSettingWorks<CMaskColorsplashSetting>({.nRead = 29});
    // All but the hue shift
    ExpectSettingWorks<CColorsplashInfoSetting>({.nRead = 0, .nCompared = 25});
    ExpectSettingWorks<CMaskColorsplashInfoSetting>({.nRead = 0, .nCompared = 25});
    ExpectSettingWorks<CHueShiftSetting>({.nRead = 4});
}

TEST(ColourSplash, InformationTaskKnowsItsMask) {
    TrTaskInfo info;
    info.colorSplashSetting.mask = {TASK_BRUSH, 5};
    const auto setting = MakeSetting<CColorsplashInfoSetting>(info);
    EXPECT_TRUE(setting->bInfoTask);
    std::vector<pairMaskID> masks;
    EXPECT_EQ(setting->GetMaskList(masks), S_OK);
    EXPECT_EQ(masks, (std::vector<pairMaskID>{{MASK_TYPE_BRUSH, 5}}));
}

}  // namespace
}  // namespace pixora
