#include "effects/detail/sharpness.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Sharpness, Setting) {
    ExpectSettingWorks<CSharpenSetting>({.nRead = 28});
}

TEST(Sharpness, ServesTheAnalysisToo) {
    const auto sharpness = MakeSetting<CSharpenSetting>(TrTaskInfo(), {TASK_SHARPNESS});
    const auto analysis = MakeSetting<CSharpenSetting>(TrTaskInfo(), {TASK_SHARPNESS_INFO});
    EXPECT_EQ(analysis->eTaskID, TASK_SHARPNESS_INFO);
    EXPECT_FALSE(sharpness->IsEqual(analysis.get()));
}

}  // namespace
}  // namespace pixora
