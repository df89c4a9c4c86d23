/*
 * Tests how the settings load, how a dropper colour becomes a mask, and how a mask greys a
 * picture. A mask value of 0 keeps a pixel's colour and 255 turns it grey, both for the mask that
 * the dropper writes and for the one that the mapping reads. The mapping must equal a plain
 * formula for each pixel at tolerance 0, so even a change of rounding fails here.
 */
#include "effects/colour/colour_splash.h"

#include "effects/colour/masked_testing.h"
#include "pixel/plane_record.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(ColourSplash, Setting) {
    ExpectSettingWorks<CColorsplashSetting>({.nRead = 29});
    ExpectSettingWorks<CMaskColorsplashSetting>({.nRead = 29});
    // All but the hue shift
    ExpectSettingWorks<CColorsplashInfoSetting>({.nRead = 0, .nCompared = 25});
    ExpectSettingWorks<CMaskColorsplashInfoSetting>({.nRead = 0, .nCompared = 25});
}

TEST(ColourSplash, InformationTaskKnowsItsMask) {
    TrTaskInfo info;
    info.colorSplashSetting.mask = {TASK_BRUSH, 5};
    const auto setting = MakeSetting<CColorsplashInfoSetting>(info);
    EXPECT_TRUE(setting->bInfoTask);
    EXPECT_EQ(setting->GetMaskList(), (std::vector<MaskRef>{{MASK_TYPE_BRUSH, 5}}));
}

constexpr SplashValues kKeepOrange{.fTolerance = 0.1f, .nDropperColor = {30000, 20000, 10000}, .bEnable = 1};

TEST(ColourSplash, DropperKeepsNearHuesAndSaturations) {
    const auto keeps = [](const SplashValues& values, const Rgb& rgb) {
        const TestMask mask(1, 1, 255, 7);
        Mapped(rgb, [&](const PixelBuffer& in, const PixelBuffer&) {
            return CColorsplashControl().GenerateDropperMask(in, SamplesOf(mask.View()), values);
        });
        EXPECT_TRUE(mask.At(0, 0) == 0 || mask.At(0, 0) == 255);
        return mask.At(0, 0) == 0;
    };
    // A tenth as bright and 9 degrees of hue away (39 against 30) is kept, so brightness does not
    // count; the next colour, at 45 degrees, is not.
    EXPECT_TRUE(keeps(kKeepOrange, {3000, 2300, 1000}));
    EXPECT_FALSE(keeps(kKeepOrange, {30000, 25000, 10000}));
    // The hue stays at 30 degrees while the saturation drops from 0.67 to 0.3, which is kept, and
    // then to 0.23, which is not.
    EXPECT_TRUE(keeps(kKeepOrange, {30000, 25500, 21000}));
    EXPECT_FALSE(keeps(kKeepOrange, {30000, 26500, 23000}));
    EXPECT_FALSE(keeps({0.0f, {30000, 20000, 10000}}, kOrange));
    EXPECT_TRUE(keeps({1.01f, {30000, 20000, 10000}}, kBlue));
    // Across red, from a colour beyond its range.
    EXPECT_TRUE(keeps({0.1f, {70000, -5, 0}}, {40000, 0, 3000}));
    EXPECT_TRUE(keeps({0.02f, {255, 0, 0}, SRGB_SPACE}, {34690, 6440, 1105}));
}

TEST(ColourSplash, EqualsANaiveComputation) {
    const TestMasks selection = NoiseMasks({4095});
    // Smaller and larger than the picture, and a little too low for it.
    for (const int32_t nWidth : {83, 1024}) {
        const BlockPlace place{.nImgWidth = kNoiseWidth + 9, .nLeft = 9, .nTop = 4};
        const float scale = float(nWidth) / place.nImgWidth;
        // Leaves out nTop, so the last rows ask for more mask than there is: at width 83 the mask
        // has 6 rows, and picture row 22 asks for 26 * 0.268 = 6.96, which is held at row 5.
        const int32_t nHeight = int32_t(kNoiseHeight * scale);
        TestMask mask(nWidth, nHeight, 255);
        mask.Fill({0, 0, nWidth, nHeight / 2}, 255);
        mask.Fill({nWidth / 5, 1, nWidth / 2, nHeight - 1}, 77);
        mask.Fill({nWidth - 1, 0, nWidth, nHeight}, 200);
        for (const float fHueShift : {0.0f, 0.5f}) {
            const MaskView* const pSelection = fHueShift != 0 ? &selection.views[0] : nullptr;
            const auto apply = [&](const PixelBuffer& in, const PixelBuffer& out) {
                return CColorsplashControl().ApplyColorsplashMapping(
                    in, out, SamplesOf(mask.View()), {.fHueShift = fHueShift}, place, pSelection);
            };
            ExpectMapsNoiseAs(apply, [&](Rgb rgb, int32_t k, int32_t r) {
                if (pSelection && selection.masks[0].At(k, r) == 0) return rgb;
                const float x = std::min((9 + k) * scale, nWidth - 1.0f),
                            y = std::min((4 + r) * scale, nHeight - 1.0f);
                const int32_t ix = int32_t(x), iy = int32_t(y), fx = int32_t((x - ix) * 256),
                              fy = int32_t((y - iy) * 256);
                const auto row = [&](int32_t at) {
                    return mask.At(ix, at) * (256 - fx) + mask.At(std::min(ix + 1, nWidth - 1), at) * fx;
                };
                // The four weights add up to 65536, and the integer division drops the fraction
                // before the step to 0..1: halfway between 77 and 200 gives 138, not 138.5.
                const float w =
                    ((256 - fy) * row(iy) + fy * row(std::min(iy + 1, nHeight - 1))) / 65536 / 255.0f;
                const auto [H, S, V] = Hsv(rgb);
                // A shift of 0.5 is a quarter of the hue circle of 36000; the remainder brings
                // 30000 round to 3000.
                if (fHueShift != 0) rgb = Hsv((H + 9000) % 36000, S, V).ToRgb();
                // The grey has the V from before the hue shift. With w = 77 / 255, a grey of 30000
                // and a channel of 10000 give 16039.
                for (int32_t& channel : rgb)
                    channel = int32_t(Hsv(H, 0, V).ToRgb()[0] * w + channel * (1 - w) + 0.5);
                return rgb;
            });
        }
    }
}

}  // namespace
}  // namespace pixora
