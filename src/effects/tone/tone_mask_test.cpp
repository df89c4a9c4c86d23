#include "effects/tone/tone_mask.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(ToneMask, Setting) {
    ExpectSettingWorks<CMaskToneSettingArray>({.nRead = 8});
}

}  // namespace
}  // namespace pixora
