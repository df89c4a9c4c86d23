#include "retouch/red_eye.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(RedEye, Setting) {
    ExpectSettingWorks<CRedEyeDetectionSetting>({.nRead = 20});
    ExpectSettingWorks<CRedEyeRecoverySetting>({.nRead = 60});
}

TEST(RedEye, IsFoundOnAPreview) {
    CRedEyeRecoverySetting eye;
    std::tie(eye.nCx, eye.nCy, eye.nMajor, eye.nMinor, eye.nOutMajor, eye.nOutMinor) =
        std::tuple(100, 61, 10, 8, 14, 12);
    eye.nDarkenLevel = 80;
    eye = Scaled(eye, 4);
    EXPECT_EQ(std::tuple(25, 15, 3, 2, 4, 3, 80), std::tuple(eye.nCx, eye.nCy, eye.nMajor, eye.nMinor,
                                                             eye.nOutMajor, eye.nOutMinor, eye.nDarkenLevel));
}

}  // namespace
}  // namespace pixora
