#include "effects/light/clarity.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Clarity, Setting) {
    ExpectSettingWorks<CClaritySetting>({.nRead = 4});
}

}  // namespace
}  // namespace pixora
