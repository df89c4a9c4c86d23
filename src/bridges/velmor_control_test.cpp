/*
 * Runs the shared setting checks on CVelmorProertySetting, with nRead set to 8.
 */
#include "bridges/velmor_control.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(VelmorControl, Setting) {
    ExpectSettingWorks<CVelmorProertySetting>({.nRead = 8});
}

}  // namespace
}  // namespace pixora
