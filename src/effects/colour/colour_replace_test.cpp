#include "effects/colour/colour_replace.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(ColourReplace, Setting) {
    ExpectSettingWorks<CColorReplaceSetting>({.nRead = 24});
    ExpectSettingWorks<CMaskColorRepSettingArray>({.nRead = 24});
}

}  // namespace
}  // namespace pixora
