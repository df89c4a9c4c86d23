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
    for (const auto& [nRecovery, nFillLight, bNoEffect] : kCases) {
        CLightDetailSetting setting;
        setting.nRecovery = nRecovery;
        setting.nFillLight = nFillLight;
        EXPECT_EQ(setting.IsNoEffect(), bNoEffect) << nRecovery << ' ' << nFillLight;
    }
}

TEST(Light, InformationDependsOnTheVersionOfTheWhiteBalance) {
    const auto info = std::make_shared<CLightInfoSetting>();
    const auto before = std::make_shared<CWhiteBalanceSetting>();
    const auto newer = std::make_shared<CWhiteBalanceSetting>();
    newer->eEffectVersion = EFFECT_VERSION_4;

    CLightInfoSetting stored;
    EXPECT_EQ(stored.MergeFromTaskList({before, info}), S_FALSE);
    EXPECT_EQ(stored.MergeFromTaskList({before, info, before}), S_OK);
    EXPECT_EQ(stored.MergeFromTaskList({newer, info}), S_FALSE);
}

}  // namespace
}  // namespace pixora
