#include "effects/colour/white_balance_mask.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(WhiteBalanceMask, Setting) {
    ExpectSettingWorks<CMaskWBSettingArray>({.nRead = 32, .nCompared = 16});
    ExpectSettingWorks<CMaskWBSettingArray4>({.nRead = 32, .nCompared = 16});
}

}  // namespace
}  // namespace pixora
