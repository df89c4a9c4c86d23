#include "warp/liquify.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Liquify, Setting) {
    ExpectSettingWorks<CLiquifySetting>({.nRead = 12});
}

}  // namespace
}  // namespace pixora
