#include "effects/tone/hdr.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Hdr, Setting) {
    ExpectSettingWorks<CHDRSetting>({.nRead = 24});
}

TEST(Hdr, HasNoEffectWhenNeutralOrOutOfRange) {
    constexpr struct {
        HDRSetting values;
        bool bNoEffect;
    } kCases[] = {
        {{}, true},
        {{.nHdrParam2 = 50, .nHdrParam6 = 100}, true},
        {{.nHdrParam1 = 100}, false},
        {{.fHdrParam4 = 0.0f}, false},
        {{.nHdrParam1 = -1}, true},
        {{.nHdrParam1 = 101}, true},
        {{.nHdrParam1 = 1, .nHdrParam2 = 0}, true},
        {{.nHdrParam1 = 1, .nHdrParam3 = -101}, true},
        {{.fHdrParam4 = 5.1f}, true},
        {{.nHdrParam1 = 1, .nHdrParam5 = 51}, true},
        {{.nHdrParam1 = 1, .nHdrParam6 = 101}, true},
    };
    for (const auto& [values, bNoEffect] : kCases) {
        TrTaskInfo info;
        info.hdrSetting = values;
        EXPECT_EQ(MakeSetting<CHDRSetting>(info)->IsNoEffect(), bNoEffect) << &values - &kCases[0].values;
    }
}

TEST(Hdr, SnapshotHoldsUntilTheWantedWhiteBalanceChanges) {
    const auto info = std::make_shared<CHDRInfoSetting>();
    const auto before = std::make_shared<CWhiteBalanceSetting>();
    const auto same = std::make_shared<CWhiteBalanceSetting>();
    same->nWhitePointTemperature = 4000;
    same->eEffectVersion = EFFECT_VERSION_4;
    const auto changed = std::make_shared<CWhiteBalanceSetting>();
    changed->nTint = 1;

    CHDRInfoSetting stored;
    EXPECT_EQ(stored.MergeFromTaskList({before, info}), S_FALSE);
    EXPECT_EQ(stored.MergeFromTaskList({same, info}), S_OK);
    EXPECT_EQ(stored.MergeFromTaskList({changed, info}), S_FALSE);
}

}  // namespace
}  // namespace pixora
