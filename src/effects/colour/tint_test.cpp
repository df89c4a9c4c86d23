/*
 * Checks the tint on single colours and on noise, under one or two masks. TintIn draws the tables
 * for a list of tints and returns a function that applies them under the given masks, so the tests
 * only state which colours go in and come out.
 */
#include "effects/colour/tint.h"

#include "effects/colour/masked_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(Tint, Setting) {
    // Three samples of two bytes and a double of eight make 14.
    ExpectSettingWorks<CTintSetting>({.nRead = 14});
    // The host's 16 bytes of each mask come back.
    ExpectSettingWorks<CBWTintMaskSettingArray>({.nRead = 14 + 16, .nCompared = 14});
}

auto TintIn(const TestMasks& masks, const std::vector<TintSetting>& entries) {
    CBWTintMaskSettingArray setting;
    setting.vecMaskSetting = entries;
    const auto data = std::make_shared<CTintData>();
    EXPECT_EQ(S_OK, CBWTintControl().GenerateEffectData(setting, *data));
    // Holds the masks by reference: they have to outlive the function, and a change to them shows
    // in the next call.
    return [&masks, data](const PixelBuffer& in, const PixelBuffer& out) {
        return CBWTintControl().ApplyBWTint(in, out, masks.views, *data);
    };
}

constexpr TintSetting kSepia{{200, 140, 60}, 50}, kCold{{40, 90, 200}, 80};

TEST(Tint, KnownColours) {
    const TestMasks full = EvenMasks({255}), half = EvenMasks({128}), two = EvenMasks({255, 255});
    EXPECT_TRUE(IsNear({20000, 16301, 10035}, Mapped(Grey(20000), TintIn(full, {kSepia}))));
    EXPECT_TRUE(IsNear({22879, 18901, 12161}, Mapped(kOrange, TintIn(full, {kSepia}))));
    EXPECT_TRUE(IsNear({26427, 21840, 15791}, Mapped(kOrange, TintIn(half, {kSepia}))));
    EXPECT_TRUE(IsNear({7362, 7235, 20046}, Mapped(kOrange, TintIn(two, {kSepia, kCold}))));
    EXPECT_EQ(Grey(22880), Mapped(kOrange, TintIn(full, {{{90, 90, 90}, 50}})));
    EXPECT_EQ(Grey(22880), Mapped(kOrange, TintIn(full, {{{200, 140, 60}, 0}})));
}

TEST(Tint, EachPixelFollowsItsOwnSamples) {
    const TestMasks masks = NoiseMasks({255, 4096});
    TestMasks one = EvenMasks({0, 0}, {255, 4096});
    const auto onOnePixel = TintIn(one, {kSepia, kCold});
    ExpectMapsNoiseAs(TintIn(masks, {kSepia, kCold}), [&](const Rgb& rgb, int32_t x, int32_t y) {
        // Puts both mask values of this place onto the one-pixel masks, which onOnePixel then
        // sees. Where both are 0, the pixel has to come back untouched.
        for (const int i : {0, 1}) one.masks[i].Set(0, 0, masks.masks[i].At(x, y));
        return masks.masks[0].At(x, y) || masks.masks[1].At(x, y) ? Mapped(rgb, onOnePixel) : rgb;
    });
}

}  // namespace
}  // namespace pixora
