#include "effects/colour/hsl.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Hsl, Setting) {
    ExpectSettingWorks<CHSVSetting>({.nRead = 100});
    ExpectSettingWorks<CHSVMaskSetting>({.nRead = 100});
}

TEST(Hsl, EffectDataOfMasksDependsOnHuesOnly) {
    TrTaskInfo info;
    info.hslColorMaskSetting.nCount = 2;
    const auto setting = MakeSetting<CHSVMaskSetting>(info);
    info.hslColorMaskSetting.entries[1].nSaturation[7] = 1;
    EXPECT_TRUE(setting->IsEqualParam(MakeSetting<CHSVMaskSetting>(info).get()));
    info.hslColorMaskSetting.entries[1].nHue[7] = 1;
    EXPECT_FALSE(setting->IsEqualParam(MakeSetting<CHSVMaskSetting>(info).get()));
    info.hslColorMaskSetting.nCount = 1;
    EXPECT_FALSE(setting->IsEqualParam(MakeSetting<CHSVMaskSetting>(info).get()));
}

}  // namespace
}  // namespace pixora
