/*
 * Checks how the four tone sliders become one table and how SetTone lays that table onto a pixel.
 * Engines of different versions get the same sliders, so that their differences show side by side.
 * Tests that clear the shared flag s_lEnableProPhotoRGB leave it at 1 for those that follow.
 */
#include "effects/tone/tone.h"

#include <array>

#include "effects/tone/tone_adjusters.h"
#include "runtime/configuration.h"
#include "runtime/memory_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

CToneSetting Sliders(int32_t whites, int32_t blacks, int32_t brightness, int32_t contrast) {
    CToneSetting setting;
    setting.nWhitePoint = whites;
    setting.nBlackPoint = blacks;
    setting.nBrightness = brightness;
    setting.nContrast = contrast;
    return setting;
}

TEST(Tone, Setting) {
    ExpectSettingWorks<CToneSetting>({.nRead = 16});
}

TEST(Tone, NoEffectAtZeroAndOutOfRange) {
    EXPECT_TRUE(Sliders(0, 0, 0, 0).IsNoEffect());
    EXPECT_FALSE(Sliders(0, 0, 0, 1).IsNoEffect());
    EXPECT_FALSE(Sliders(-100, 100, -100, 100).IsNoEffect());
    EXPECT_TRUE(Sliders(101, 0, 0, 0).IsNoEffect());
    // One slider out of range cancels the whole setting, even though the other three are valid.
    EXPECT_TRUE(Sliders(50, 50, 50, -101).IsNoEffect());
}

TEST(Tone, FourSlidersMakeOneCurve) {
    const CToneControl tone3;
    const CToneControl8 tone8;
    CToneData data;
    ASSERT_EQ(S_OK, tone3.GenerateEffectData(Sliders(20, -10, 15, 25), data));
    // The same sliders give 14067 here and 14130 with the later engine, so the version is part of
    // the result.
    EXPECT_NEAR(14067, data.curve.entry[10000], 1);
    EXPECT_NEAR(49140, data.curve.entry[40000], 1);
    ASSERT_EQ(S_OK, tone8.GenerateEffectData(Sliders(20, -10, 15, 25), data));
    EXPECT_NEAR(14130, data.curve.entry[10000], 1);
    EXPECT_NEAR(49544, data.curve.entry[40000], 1);

    // The same data for the next setting keeps nothing of the last one.
    ASSERT_EQ(S_OK, tone3.GenerateEffectData(Sliders(0, 0, 50, 0), data));
    CBrightnessAdjuster brightness;
    brightness.SetCurveStrategy(C1SPLINE_STRATEGY);
    brightness.SetBrightness(50);
    // With only brightness set, the combined curve must equal the table of that one adjuster,
    // entry for entry. A trace of the sliders used before would break this.
    EXPECT_TRUE(std::ranges::equal(brightness.Table(), data.curve.Entries()));
}

// Without the wide working space only some sliders have a curve. The others leave the picture alone.
TEST(Tone, EightBitValues) {
    s_lEnableProPhotoRGB = 0;
    const auto curve = [](const CToneControl& engine, const CToneSetting& setting) {
        CToneData data;
        EXPECT_EQ(S_OK, engine.GenerateEffectData(setting, data));
        return std::vector(data.curve.Entries().begin(), data.curve.Entries().end());
    };
    const CToneControl tone3;
    const CToneControl8 tone8;
    EXPECT_EQ(256u, curve(tone3, Sliders(0, 30, 40, 0)).size());
    // Whites at -100 and contrast at 100 leave the table of this engine as it was, so neither has
    // a curve here.
    EXPECT_EQ(curve(tone3, Sliders(0, 30, 40, 0)), curve(tone3, Sliders(-100, 30, 40, 100)));
    // The later engine also ignores contrast, but whites do have a curve: the next check finds 200
    // darkened.
    EXPECT_EQ(curve(tone8, Sliders(-100, 0, 0, 0)), curve(tone8, Sliders(-100, 0, 0, 100)));
    EXPECT_GT(200u, curve(tone8, Sliders(-100, 0, 0, 0))[200]);
    s_lEnableProPhotoRGB = 1;
}

TEST(Tone, KeepsTheHueInTheWorkingSpace) {
    // The fourth sample is not a colour and must stay 7 throughout.
    const std::array<uint16_t, 4> source{60000, 30000, 10000, 7};
    const CToneControl tone3;
    const CToneControl6 tone6;
    CToneData data;
    // Both engines are given this one table, so a difference between their pixels comes from
    // SetTone alone.
    ASSERT_EQ(S_OK, tone3.GenerateEffectData(Sliders(100, 0, 0, 0), data));
    const auto apply = [&](const CToneControl& engine, ColorSpace space) {
        auto pixel = source;
        // Input and output are the same buffer, which also tests mapping in place. The pixel is a
        // copy, so source stays intact for the next call.
        PixelBuffer buffer{.pBuffer = pixel.data(), .nWidth = 1, .nHeight = 1, .nStride = 4};
        buffer.eColorSpace = space;
        EXPECT_EQ(S_OK, engine.SetTone(buffer, buffer, data));
        return pixel;
    };
    const auto mapped = [&](int i) { return static_cast<uint16_t>(data.curve.entry[source[i]]); };
    // What results when each colour sample is looked up by itself, as both engines do outside the
    // working space.
    const std::array<uint16_t, 4> plain{mapped(0), mapped(1), mapped(2), 7};
    EXPECT_EQ(plain, apply(tone3, SRGB64_SPACE));
    EXPECT_EQ(plain, apply(tone6, SRGB64_SPACE));

    // The middle sample keeps its place between the other two: (30000 - 10000) / (60000 - 10000)
    // is 0.4, so it must lie at 0.4 of the way between the mapped ends. The product stays below
    // 65535 * 20000, which fits in 32 bits.
    const int32_t hueKept = mapped(2) + (mapped(0) - mapped(2)) * 20000 / 50000;
    const auto in6 = apply(tone6, ROMMRGB_SPACE), in3 = apply(tone3, ROMMRGB_SPACE);
    EXPECT_NEAR(hueKept, in6[1], 1);
    EXPECT_LT(in6[1], in3[1]) << "versions before 6 let go of the hue where the curve clips";
    // The largest and the smallest sample take their table values in both versions; only the
    // middle one differs.
    for (const int i : {0, 2, 3}) {
        EXPECT_EQ(plain[i], in6[i]);
        EXPECT_EQ(plain[i], in3[i]);
    }
}

TEST(Tone, AnswersMissingMemory) {
    // On 8-bit values a dark brightness curve is an inverse, which needs a second table.
    for (const int32_t bWorkingSpace : {0, 1}) {
        s_lEnableProPhotoRGB = bWorkingSpace;
        const auto generate = [](CToneData& data) {
            return CToneControl().GenerateEffectData(Sliders(0, 0, -50, 0), data);
        };
        // Generated before any allocation is refused, as the measure for the runs below.
        CToneData expected;
        ASSERT_EQ(S_OK, generate(expected));
        testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
            CToneData data;
            // A refusal may end in an error. If the call succeeds in spite of it, the table must
            // be the same as with full memory.
            if (FAILED(refusal.During([&] { return generate(data); }))) return;
            EXPECT_TRUE(
                std::ranges::equal(expected.curve.Entries(), data.curve.Entries()));  // without the pool
        });
    }
}

}  // namespace
}  // namespace pixora
