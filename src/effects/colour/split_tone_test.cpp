/*
 * Checks split toning from the settings to the finished pixels: which settings have no effect,
 * which colours come out, and that no curve ever falls. Colour checks go through SplitTone, which
 * puts the values into a TrTaskInfo, draws the channel tables and returns a function that maps one
 * buffer into another. The last test sends a ramp of 65536 grey levels through random settings.
 */
#include "effects/colour/split_tone.h"

#include "effects/colour/colour_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(SplitTone, Setting) {
    // Five parameters of four bytes each are read, hence 20.
    ExpectSettingWorks<CSplitToneEffectSetting>({.nRead = 20});
}

// The ends of a range count as inside, as the second case shows with hue 360 and balance -100. A
// saturation of 1 on one side is enough for an effect, but one value out of range cancels it
// whatever the others are.
TEST(SplitTone, HasNoEffectWithoutSaturationOrOutOfRange) {
    constexpr struct {
        SplitToneSetting values;
        bool bNoEffect;
    } kCases[] = {
        {{30, 0, 20, 40, 0}, true},   {{360, 0, -100, 360, 1}, false}, {{0, 100, 100, 0, 100}, false},
        {{360.5f, 1, 0, 0, 0}, true}, {{0, -1, 0, 0, 1}, true},        {{0, 1, 100.5f, 0, 0}, true},
        {{0, 1, 0, -0.5f, 0}, true},  {{0, 1, 0, 0, 101}, true},
    };
    for (const auto& [values, bNoEffect] : kCases) {
        TrTaskInfo info;
        info.splitToneSetting = values;
        EXPECT_EQ(MakeSetting<CSplitToneEffectSetting>(info)->IsNoEffect(), bNoEffect)
            << values.fHighlightHue << ' ' << values.fBalance;
    }
}

// The returned function shares the tables, so it can be kept and called after this one has
// returned.
auto SplitTone(const SplitToneSetting& values) {
    TrTaskInfo info;
    info.splitToneSetting = values;
    const auto data = std::make_shared<ChannelTables>();
    EXPECT_EQ(S_OK,
              CSplitToneEffect().GenerateEffectData(*MakeSetting<CSplitToneEffectSetting>(info), *data));
    return [data](const PixelBuffer& in, const PixelBuffer& out) {
        return CSplitToneEffect().ApplySplitTone(in, out, *data);
    };
}

TEST(SplitTone, KnownColours) {
    constexpr struct {
        SplitToneSetting values;
        Rgb from, to;
    } kCases[] = {
        {{0, 100, 0, 0, 0}, {13890, 17300, 17300}, {18800, 8680, 8680}},
        {{360, 100, 0, 0, 0}, {13890, 17300, 17300}, {18800, 8680, 8680}},
        {{45, 50, 0, 230, 50}, Grey(3000), {2043, 2451, 3949}},
        {{45, 50, 0, 230, 50}, Grey(40000), {42361, 40250, 37905}},
        {{45, 50, -100, 230, 50}, Grey(10000), {7285, 8404, 14694}},
        {{45, 50, 100, 230, 50}, Grey(10000), {11040, 10048, 8619}},
    };
    for (const auto& c : kCases) EXPECT_TRUE(IsNear(c.to, Mapped(c.from, SplitTone(c.values)), 10));

    // Red is missing from the highlights and full in the shadows, and 9000 is a point of its curve.
    EXPECT_EQ(4357, Mapped(Grey(9000), SplitTone({180, 100, 100, 0, 0}))[0]);
    EXPECT_EQ(12590, Mapped(Grey(9000), SplitTone({180, 0, 100, 0, 100}))[0]);
    EXPECT_EQ(5512, Mapped(Grey(9000), SplitTone({180, 100, 100, 0, 100}))[0]);
}

TEST(SplitTone, CurvesRiseFromBlackToWhite) {
    std::minstd_rand random(1);
    // Half of the values lie at an end of their range, where the curves bend most.
    const auto pick = [&](int32_t low, int32_t high) -> float {
        // Without the cast a negative low would become unsigned before the sum: -100 plus 30 has
        // to give -70.
        return random() % 2 ? low + int32_t(random() % (high - low + 1)) : random() % 2 ? low : high;
    };
    std::vector<uint16_t> ramp(4 * 65536);
    const PixelBuffer buffer = BufferOf({ramp.data(), 65536, 1, ramp.size(), 4});
    for (int32_t round = 0; round < Repetitions(500); ++round) {
        const SplitToneSetting values{random() % 72 * 5.0f, pick(0, 100), pick(-100, 100),
                                      random() % 72 * 5.0f, pick(0, 100)};
        if (values.fHighlightSaturation + values.fShadowSaturation == 0) continue;
        // The effect writes into its own input, so the ramp is filled afresh each round.
        for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = static_cast<uint16_t>(i / 4);
        ASSERT_EQ(S_OK, SplitTone(values)(buffer, buffer));
        ASSERT_EQ(Grey(0), ColourAt(buffer.At(0, 0)));
        ASSERT_EQ(Grey(65535), ColourAt(buffer.At(65535, 0)));
        // Compares each sample with the one four places before it, which is the same channel of
        // the level below. Equal neighbours pass, falling ones do not.
        ASSERT_TRUE(std::equal(ramp.begin() + 4, ramp.end(), ramp.begin(), std::greater_equal()))
            << "round " << round;
    }
}

}  // namespace
}  // namespace pixora
