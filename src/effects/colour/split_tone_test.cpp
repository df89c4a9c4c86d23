#include "effects/colour/split_tone.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(SplitTone, Setting) {
    ExpectSettingWorks<CSplitToneEffectSetting>({.nRead = 20});
}

TEST(SplitTone, HasNoEffectWithoutSaturationOrOutOfRange) {
    constexpr struct {
        SplitToneSetting values;
        bool bNoEffect;
    } kCases[] = {
        {{30, 0, 20, 40, 0}, true},   {{360, 0, -100, 360, 1}, false}, {{0, 100, 100, 0, 100}, false},
        {{360.5f, 1, 0, 0, 0}, true}, {{0, -1, 0, 0, 1}, true},        {{0, 1, 100.5f, 0, 0}, true},
        {{0, 1, 0, -0.5f, 0}, true},  {{0, 1, 0, 0, 101}, true},
    };
    for (const auto& [values, bNoEffect] : kCases) {
        TrTaskInfo info;
        info.splitToneSetting = values;
        EXPECT_EQ(MakeSetting<CSplitToneEffectSetting>(info)->IsNoEffect(), bNoEffect)
            << values.fHighlightHue << ' ' << values.fBalance;
    }
}

}  // namespace
}  // namespace pixora
