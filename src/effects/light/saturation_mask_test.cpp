#include "effects/light/saturation_mask.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(SaturationMask, Setting) {
    ExpectSettingWorks<CMaskSaturationSettingArray>({.nRead = 20, .nCompared = 4});
}

}  // namespace
}  // namespace pixora
