#include "effects/colour/white_balance.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(WhiteBalance, Setting) {
    ExpectSettingWorks<CWhiteBalanceSetting>({.nRead = 17});
}

TEST(WhiteBalance, VersionAndModeComeFromTheContext) {
    const auto film = MakeSetting<CWhiteBalanceSetting>(
        TrTaskInfo(), {TASK_WHITE_BALANCE, EFFECT_VERSION_4, PROCESS_VIDEO});
    EXPECT_EQ(film->eProcessMode, PROCESS_VIDEO);

    const auto old = MakeSetting<CWhiteBalanceSetting>(TrTaskInfo());
    EXPECT_FALSE(old->IsEqual(film.get()));
    EXPECT_EQ(old->CopyFrom(film.get()), S_OK);
    EXPECT_EQ(old->eEffectVersion, EFFECT_VERSION_4);
}

}  // namespace
}  // namespace pixora
