#include "geometry/vignette.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Vignette, Setting) {
    ExpectSettingWorks<CVignetteSetting>({.nRead = 44, .nCompared = 20});
}

TEST(Vignette, OnlyTheMidpointShapesTheMaskCurve) {
    const CVignetteSetting setting;
    CVignetteSetting other;
    other.nAmount = 50;
    other.nFeather = 20;
    EXPECT_TRUE(setting.IsEqualParam(&other));
    other.nMidpoint = 1;
    EXPECT_FALSE(setting.IsEqualParam(&other));
}

}  // namespace
}  // namespace pixora
