/*
 * Checks the red-eye settings, their scaling to a preview and the detector when memory runs out.
 * The last test paints its own eye, a white spot in a red disc on skin, and repeats the detection
 * with allocations refused.
 */
#include "retouch/red_eye.h"

#include "retouch/red_eye_detection.h"
#include "runtime/memory_testing.h"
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
    // Places are divided by 4 and rounded, with halves going up: 61 becomes 15, 10 becomes 3 and
    // 14 becomes 4. The darken level is no length and stays at 80.
    eye = Scaled(eye, 4);
    EXPECT_EQ(std::tuple(25, 15, 3, 2, 4, 3, 80), std::tuple(eye.nCx, eye.nCy, eye.nMajor, eye.nMinor,
                                                             eye.nOutMajor, eye.nOutMinor, eye.nDarkenLevel));
}

TEST(RedEye, WantOfMemoryFindsNoOtherPupil) {
    constexpr int32_t kSide = 60;
    std::vector<uint8_t> pixels;
    for (int32_t i = 0; i < kSide * kSide; ++i) {
        const double distance = std::hypot(i % kSide - 30, i / kSide - 30);
        const std::array<uint8_t, 4> catchLight{255, 255, 255, 255}, pupil{40, 30, 200, 255},
            skin{150, 170, 200, 255};
        for (const uint8_t sample : distance < 2 ? catchLight : distance < 10 ? pupil : skin)
            pixels.push_back(sample);
    }
    const BufferData photo{{pixels.data()}, {kSide, kSide, 4 * kSide, 8, 255}};
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        RedEyeRecoverySetting eye;
        const auto detect = [&] {
            return CRedEyeDetect().RedEyeDetection(photo, {0, 0, 0, kSide, kSide}, eye);
        };
        // Success counts only with level 100; a lower one would show that a later way had stepped
        // in.
        EXPECT_TRUE(FAILED(refusal.During(detect)) || eye.nDetectionLevel == 100);
    });
}

}  // namespace
}  // namespace pixora
