/*
 * Checks the reading and comparing of both mean blur settings, and how the blur treats masks that
 * are too small or hold values above their maximum.
 */
#include "effects/detail/mean_blur.h"

#include "pixel/pixel_testing.h"
#include "tasks/mask_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(MeanBlur, Setting) {
    ExpectSettingWorks<CMaskBlurSetting>({.nRead = 8});
    ExpectSettingWorks<CMaskBlurSettingArray>({.nRead = 8});
}

TEST(MeanBlur, MasksMustCoverTheBlockAndEndAtTheirMaximum) {
    constexpr int32_t kSide = 9;
    const auto blur = [](const TestMask& mask, HRESULT hr) {
        std::vector<uint16_t> samples(kSide * kSide * 4, 1000);
        samples[0] = 60000;
        const PixelBuffer block = testing::BufferOf({samples.data(), kSide, kSide, kSide * 4, 4});
        const BlurMaskSetting settings[] = {{.dAmount = 100}, {.dAmount = 100}};
        const TestMask full(kSide, kSide, 255, 255);
        // The good mask comes first: if the short second one were found only on its turn, the
        // first entry, with its radius of 2, would already have changed the 60000.
        const MaskView masks[] = {full.View(), mask.View()};
        EXPECT_EQ(CBlurControl::BlurUnderMasks(block, block.Rect(), 200, 200, settings, masks), hr);
        return samples;
    };
    EXPECT_EQ(blur(TestMask(kSide, kSide - 1), E_INVALIDARG)[0], 60000);
    EXPECT_EQ(blur(TestMask(kSide, kSide, 4096, 65535), S_OK),
              blur(TestMask(kSide, kSide, 4096, 4096), S_OK));
}

}  // namespace
}  // namespace pixora
