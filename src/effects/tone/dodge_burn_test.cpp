/*
 * Checks that a dodge and burn setting takes over just the slots that have a mask, and that the
 * adjuster agrees with a plain per-pixel reference. The reference exposes and then saturates a
 * colour for the dodge and hands the result to the burn. A change in the order of these steps
 * therefore shows up as a mismatch.
 */
#include "effects/tone/dodge_burn.h"

#include "effects/colour/masked_testing.h"
#include "effects/tone/shift_curves_testing.h"
#include "pixel/hsv.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(DodgeBurn, Setting) {
    // Both slots with their masks
    ExpectSettingWorks<CMaskDodgeBurnSettingArray>({.nRead = 48, .nCompared = 32});
}

TEST(DodgeBurn, TakesOnlySlotsWithAMask) {
    TrTaskInfo info;
    EXPECT_TRUE(MakeSetting<CMaskDodgeBurnSettingArray>(info)->vecMaskSetting.empty());

    info.dodgeBurnSetting.burn = {2.0, 0.0, {TASK_BRUSH, 7}};
    const auto burn = MakeSetting<CMaskDodgeBurnSettingArray>(info);
    ASSERT_EQ(burn->vecMaskSetting.size(), 1u);
    EXPECT_EQ(burn->vecMaskSetting[0].nType, BURN);
    EXPECT_EQ(burn->vecMasks[0].nMaskType, MASK_TYPE_BRUSH);

    TrTaskInfo answer;
    EXPECT_EQ(burn->GetTrTaskInfo(answer), S_OK);
    EXPECT_EQ(answer.dodgeBurnSetting.dodge.mask.nMaskID, -1);
    EXPECT_EQ(answer.dodgeBurnSetting.burn.mask.nMaskID, 7);

    // The same amounts and mask now sit in the dodge slot, so the settings differ by the type that
    // comes from the slot.
    std::swap(info.dodgeBurnSetting.dodge, info.dodgeBurnSetting.burn);
    EXPECT_FALSE(burn->IsEqual(MakeSetting<CMaskDodgeBurnSettingArray>(info).get()));
}

TEST(DodgeBurn, BurnsWhatWasDodged) {
    const NaiveShift exposure(&CDodgeBurnExposureAdjuster::SetExposure, 4, 12);
    const NaiveShift saturation(&CDodgeBurnSaturationAdjuster::SetSaturation, 4, 12, kHsvFull);
    const TestMasks masks = NoiseMasks({4095, 255});
    for (const double dSaturation : {0.0, 0.7}) {
        CMaskDodgeBurnSettingArray setting;
        setting.vecMaskSetting = {{12, dSaturation, DODGE}, {-7, dSaturation, BURN}};
        // An exposure of 12 is 24576 here and one of -7 is -14336, 2048 for each unit. With a
        // saturation of 0 the second pair drives the saturation instead.
        const int32_t E[] = {24576, -14336}, derived[] = {-8192, 4096};
        const auto naive = [&](Rgb colour, int32_t x, int32_t y) {
            for (const size_t i : {0, 1}) {
                colour = exposure(colour, NaiveShare(E[i], masks.masks[i], x, y));
                const int32_t t = NaiveShare(dSaturation ? E[i] : derived[i], masks.masks[i], x, y);
                const Hsv hsv(colour);
                // Works on the colour just exposed. A share of 0 skips the way through HSV and
                // leaves that colour exactly as it is.
                if (t != 0) colour = Hsv(hsv.H, saturation(hsv.S, t), hsv.V).ToRgb();
            }
            return colour;
        };
        ExpectMapsNoiseAs(
            [&](auto in, auto out) {
                return CMaskDodgeBurnAdjuster().AdjustMaskDodgeBurn(in, out, masks.views, setting);
            },
            naive);
    }
}

}  // namespace
}  // namespace pixora
