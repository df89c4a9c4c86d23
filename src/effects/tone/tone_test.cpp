#include "effects/tone/tone.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Tone, Setting) {
    ExpectSettingWorks<CToneSetting>({.nRead = 16});
}

}  // namespace
}  // namespace pixora
