#include "geometry/lens_correction.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(LensCorrection, Setting) {
    ExpectSettingWorks<CLensCorrectSetting>({.nRead = 372});
}

TEST(LensCorrection, NoEffectWithoutAmountsAndCurves) {
    EXPECT_TRUE(CLensCorrectSetting().IsNoEffect());

    CLensCorrectSetting setting;
    setting.params2.distortion.dK1 = 1.0;
    setting.params1.distortion.dWeight = 1.0;
    EXPECT_TRUE(setting.IsNoEffect());
    setting.params1.vignetting.dK3 = 0.1;
    EXPECT_FALSE(setting.IsNoEffect());

    CLensCorrectSetting manual;
    manual.nChromaticBlue = -1;
    EXPECT_FALSE(manual.IsNoEffect());
}

}  // namespace
}  // namespace pixora
