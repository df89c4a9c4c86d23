#include "effects/detail/sharpness_mask.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(SharpnessMask, Setting) {
    ExpectSettingWorks<CMaskSharpnessSettingArray>({.nRead = 24, .nCompared = 8});
}

}  // namespace
}  // namespace pixora
