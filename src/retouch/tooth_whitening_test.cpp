#include "retouch/tooth_whitening.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(ToothWhitening, Setting) {
    ExpectSettingWorks<CMaskToothSetting>({.nRead = 8});
}

}  // namespace
}  // namespace pixora
