/*
 * Tests the setting, then the engine on one colour and on noise, through a callable that HueShift
 * makes for a given shift.
 */
#include "effects/colour/hue_shift.h"

#include "effects/colour/colour_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(HueShift, Setting) {
    ExpectSettingWorks<CHueShiftSetting>({.nRead = 4});
}

auto HueShift(float fHueShift) {
    return [fHueShift](const PixelBuffer& in, const PixelBuffer& out) {
        CHueShiftSetting setting;
        setting.fHueShift = fHueShift;
        return CHueShiftControl().ApplyHueShift(in, out, setting);
    };
}

TEST(HueShift, TurnsRoundTheCircle) {
    // A shift of 1 is half a turn, so these four all end a quarter turn ahead.
    for (const float fHueShift : {0.5f, 2.5f, -3.5f, -1.5f}) {
        EXPECT_TRUE(IsNear({10001, 30001, 10001}, Mapped(kOrange, HueShift(fHueShift)))) << fHueShift;
    }
    ExpectMapsNoiseAs(HueShift(-0.25f), [](const Rgb& rgb, int32_t, int32_t) {
        const auto [H, S, V] = Hsv(rgb);
        // -0.25 turns back by 4500; adding 31500 instead keeps the sum positive for the remainder.
        return Hsv((H + 31500) % 36000, S, V).ToRgb();
    });
}

}  // namespace
}  // namespace pixora
