#include "geometry/crop_rotate.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(CropRotate, Setting) {
    ExpectSettingWorks<CCropRotateSetting>({.nRead = 20});
}

}  // namespace
}  // namespace pixora
