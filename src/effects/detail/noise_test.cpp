#include "effects/detail/noise.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Noise, Setting) {
    ExpectSettingWorks<CNoiseSetting>({.nRead = 52});
    // Without the filters and the scale
    ExpectSettingWorks<CMaskNoiseSettingArray>({.nRead = 52, .nCompared = 40});
}

TEST(Noise, EachMaskHasVersionAndMode) {
    TrTaskInfo info;
    info.noiseMaskSetting.nCount = 2;
    const auto setting =
        MakeSetting<CMaskNoiseSettingArray>(info, {TASK_NOISE_MASK, EFFECT_VERSION_5, PROCESS_VIDEO});
    EXPECT_EQ(setting->eProcessMode, PROCESS_NORMAL);
    ASSERT_EQ(setting->vecMaskSetting.size(), 2u);
    EXPECT_EQ(setting->vecMaskSetting[1].eProcessMode, PROCESS_VIDEO);
    EXPECT_EQ(setting->vecMaskSetting[1].eEffectVersion, EFFECT_VERSION_5);
}

}  // namespace
}  // namespace pixora
