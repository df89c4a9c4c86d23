#include "effects/colour/black_white.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(BlackWhite, Setting) {
    ExpectSettingWorks<CBWSetting>({.nRead = 32});
    ExpectSettingWorks<CMaskBWSetting>({.nRead = 32});
    ExpectSettingWorks<CTintSetting>({.nRead = 14});
    // The host's 16 bytes of each mask come back.
    ExpectSettingWorks<CBWTintMaskSettingArray>({.nRead = 14 + 16, .nCompared = 14});
}

}  // namespace
}  // namespace pixora
