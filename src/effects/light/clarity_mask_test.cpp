#include "effects/light/clarity_mask.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(ClarityMask, Setting) {
    ExpectSettingWorks<CMaskClaritySettingArray>({.nRead = 20, .nCompared = 4});
}

}  // namespace
}  // namespace pixora
