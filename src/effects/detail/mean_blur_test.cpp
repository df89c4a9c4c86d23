#include "effects/detail/mean_blur.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(MeanBlur, Setting) {
    ExpectSettingWorks<CMaskBlurSetting>({.nRead = 8});
    ExpectSettingWorks<CMaskBlurSettingArray>({.nRead = 8});
}

}  // namespace
}  // namespace pixora
