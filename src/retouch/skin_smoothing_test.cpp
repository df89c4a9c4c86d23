#include "retouch/skin_smoothing.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(SkinSmoothing, Setting) {
    ExpectSettingWorks<CSkinSmoothSetting>({.nRead = 8});
}

}  // namespace
}  // namespace pixora
