#include "effects/detail/grain.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Grain, Setting) {
    // The test's values of the other two differ by less than counts.
    ExpectSettingWorks<CGrainSetting>({.nRead = 24, .nCompared = 8});
}

TEST(Grain, ANewAmountKeepsTheTexture) {
    const CGrainSetting setting;
    CGrainSetting other;
    other.dAmount = 1.0;
    EXPECT_FALSE(setting.IsEqual(&other));
    EXPECT_TRUE(setting.IsEqualParam(&other));
    other.dAmount = 0.0;
    other.dGrainParam3 += 0.0005;
    EXPECT_TRUE(setting.IsEqual(&other));
    other.dGrainParam3 += 0.001;
    EXPECT_FALSE(setting.IsEqual(&other));
    EXPECT_FALSE(setting.IsEqualParam(&other));
}

}  // namespace
}  // namespace pixora
