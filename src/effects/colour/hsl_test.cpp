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

TEST(Hsl, WritesWholeEntriesOfMasks) {
    TrTaskInfo info;
    info.hslColorMaskSetting.nCount = 1;
    const auto setting = MakeSetting<CHSVMaskSetting>(info);
    info.hslColorMaskSetting.entries[0].byReserved[0] = 1;
    ASSERT_EQ(S_OK, setting->GetTrTaskInfo(info));
    EXPECT_EQ(0, info.hslColorMaskSetting.entries[0].byReserved[0]);
}

}  // namespace
}  // namespace pixora
