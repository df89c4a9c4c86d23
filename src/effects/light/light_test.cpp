/*
 * Checks that the light setting can be read and when it counts as having no effect.
 */
#include "effects/light/light.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Light, Setting) {
    ExpectSettingWorks<CLightDetailSetting>({.nRead = 8});
}

TEST(Light, HasNoEffectWhenNeutralOrOutOfRange) {
    constexpr struct {
        int32_t nRecovery, nFillLight;
        bool bNoEffect;
    } kCases[] = {{0, 0, true}, {0, 1, false}, {-100, 100, false}, {101, 5, true}, {5, -101, true}};
    // Both sliders at 0 are neutral and -100 and 100 still count. One value beyond them cancels
    // the effect, even if the other is valid.
    for (const auto& [nRecovery, nFillLight, bNoEffect] : kCases) {
        CLightDetailSetting setting;
        setting.nRecovery = nRecovery;
        setting.nFillLight = nFillLight;
        EXPECT_EQ(setting.IsNoEffect(), bNoEffect) << nRecovery << ' ' << nFillLight;
    }
}

}  // namespace
}  // namespace pixora
