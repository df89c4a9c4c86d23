/*
 * Checks when an HDR setting counts as having no effect, which is so for neutral values and for
 * any value out of range.
 */
#include "effects/tone/hdr.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Hdr, Setting) {
    ExpectSettingWorks<CHDRSetting>({.nRead = 24});
}

// Most range cases also set nHdrParam1 to 1. With the default values the setting is neutral and
// the answer would be true anyway, so the range check would go untested.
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

}  // namespace
}  // namespace pixora
