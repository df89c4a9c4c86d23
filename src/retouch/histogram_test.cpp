/*
 * Runs the shared setting checks on CHistogramSetting, with 28 for nRead.
 */
#include "retouch/histogram.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Histogram, Setting) {
    ExpectSettingWorks<CHistogramSetting>({.nRead = 28});
}

}  // namespace
}  // namespace pixora
