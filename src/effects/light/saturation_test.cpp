#include "effects/light/saturation.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Saturation, Setting) {
    ExpectSettingWorks<CSaturationSetting>({.nRead = 4});
}

}  // namespace
}  // namespace pixora
