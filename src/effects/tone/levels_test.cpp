#include "effects/tone/levels.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Levels, Setting) {
    ExpectSettingWorks<CToneLevelSetting>({.nRead = 120},
                                          [](TrTaskInfo& info) { info.levelSetting.nCount = 5; });
    ExpectSettingWorks<CToneLevelRGBSetting>({.nRead = 40},
                                             [](TrTaskInfo& info) { info.levelRGBSetting.nCount = 5; });
}

TEST(Levels, ReadsNoMorePairsThanTheRecordHolds) {
    TrTaskInfo info;
    for (const auto& [nCount, nRead] : {std::pair{-1, 0}, {3, 3}, {5, 5}, {6, 5}, {INT32_MAX, 5}}) {
        info.levelSetting.nCount = info.levelRGBSetting.nCount = nCount;
        EXPECT_EQ(MakeSetting<CToneLevelSetting>(info)->nCount, nRead) << nCount;
        EXPECT_EQ(MakeSetting<CToneLevelRGBSetting>(info)->nCount, nRead) << nCount;
    }
}

}  // namespace
}  // namespace pixora
