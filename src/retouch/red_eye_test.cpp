#include "retouch/red_eye.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(RedEye, Setting) {
    ExpectSettingWorks<CRedEyeDetectionSetting>({.nRead = 20});
    ExpectSettingWorks<CRedEyeRecoverySetting>({.nRead = 60});
}

}  // namespace
}  // namespace pixora
