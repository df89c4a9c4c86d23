/*
 * Checks masked sharpening against a plain formula for each pixel, and the scaling of radii for
 * previews. The reference blurs the whole picture at once, so a wrong margin or a misplaced box
 * shows up as a difference.
 */
#include "effects/detail/sharpness_mask.h"

#include "effects/colour/masked_testing.h"
#include "effects/detail/sharpness.h"
#include "effects/detail/sharpness_planes.h"
#include "pixel/lab_luv.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(SharpnessMask, Setting) {
    ExpectSettingWorks<CMaskSharpnessSettingArray>({.nRead = 24, .nCompared = 8});
}

TEST(SharpnessMask, BoxesEqualTheBlurOfTheWholePicture) {
    const TestMasks masks = IslandMasks({4095, 255});
    CMaskSharpnessSettingArray setting;
    // The second radius is out of range on purpose: only the first may count, or the call would
    // fail.
    setting.vecMaskSetting = {{.nAmount = 90, .fRadius = 7.3f}, {.nAmount = -100, .fRadius = 99}};
    auto source = NoisePicture();
    GuardedPlane<uint16_t> luma(kNoiseWidth, kNoiseHeight, 1), blur = luma;
    ASSERT_EQ(S_OK, RGBToLumiColorSpace(BufferOf(source.View()), BufferOf(luma.View())));
    ASSERT_EQ(S_OK, CSharpness().GetBlurTenfoldBuffer(BufferOf(luma.View()), BufferOf(blur.View()), 7.3f));
    const auto naive = [&](const Rgb& colour, int32_t x, int32_t y) {
        // Each mask is divided by its own largest value, 4095 or 255. Where both are full, k = 0.9
        // - 1 = -0.1, a slight softening.
        const double k = 0.9 * masks.masks[0].At(x, y) / 4095 - masks.masks[1].At(x, y) / 255.0;
        uint16_t rgb[] = {uint16_t(colour[0]), uint16_t(colour[1]), uint16_t(colour[2])};
        int32_t lab[3];
        g_LABColorContext.RGBToLAB(rgb, lab);
        lab[0] = std::clamp(int32_t(lab[0] + 0.5 + (lab[0] - blur.At(x, y)) * k), 0, 65535);
        g_LABColorContext.LABToRGB(lab, rgb);
        return Rgb{rgb[0], rgb[1], rgb[2]};
    };
    const auto apply = [&](auto in, auto out) {
        return CMaskSharpnessAdjuster().ApplyMaskSharpness(CopiedBlock(in, out, 1000), masks.views, setting);
    };
    ExpectMapsNoiseAs(apply, naive, 6);  // a level of lightness, where it lies between two
}

TEST(Sharpness, APreviewKeepsAVisibleRadius) {
    struct Case {
        float fRadius, fScale, sharpness, mask;
    };
    // In the second case 2 / 2 = 1 is raised to 1.6. In the third the global setting gets 2 * 7 /
    // 15 + 1.6 = 2.53, while the masked one keeps 2. The last lies at the limit and must not count
    // as a strong reduction.
    for (const Case& c : {Case{8, 2, 4, 4},
                          {2, 2, 1.6f, 1.6f},
                          {8, 4, 8.0f / 4 * 7 / 15 + 1.6f, 2},
                          {3.33f, 3.33f, 1.6f, 1.6f}}) {
        CSharpenSetting sharpness;
        sharpness.fRadius = sharpness.fInfoRadius = c.fRadius;
        EXPECT_FLOAT_EQ(c.sharpness, Scaled(sharpness, c.fScale).fRadius);
        EXPECT_FLOAT_EQ(c.sharpness, Scaled(sharpness, c.fScale).fInfoRadius);
        CMaskSharpnessSettingArray mask;
        mask.vecMaskSetting.resize(2);
        // Uses the second entry, so that scaling only the first would fail the test.
        mask.vecMaskSetting[1].fRadius = c.fRadius;
        EXPECT_FLOAT_EQ(c.mask, Scaled(mask, c.fScale).vecMaskSetting[1].fRadius);
    }
}

}  // namespace
}  // namespace pixora
