/*
 * Checks the measured levels and hills on synthetic pictures whose values can be worked out by
 * hand. Measure runs FindValley and Bins reduces its valleys to bare bin numbers, while the levels
 * of single channels come straight from GetLightInfo.
 */
#include "effects/light/light_info.h"

#include "effects/light/light_curves.h"
#include "effects/light/light_testing.h"

namespace pixora {
namespace {

using namespace testing;

// The result is taken by value, so that a test can start from an earlier measurement and see what
// gets replaced.
LightInfoResult Measure(GuardedPlane<uint16_t> picture, EffectVersion version, LightInfoResult result = {},
                        ProcessMode mode = PROCESS_NORMAL) {
    CLightInfoSetting setting;
    setting.eEffectVersion = version;
    setting.eProcessMode = mode;
    EXPECT_EQ(CLightInfo().FindValley(BufferOf(picture.View()), setting, result), S_OK);
    return result;
}

std::vector<std::array<int32_t, 3>> Bins(const LightInfoResult& info) {
    std::vector<std::array<int32_t, 3>> bins;
    for (const auto& valley : info.vecValleys) bins.push_back({valley.nStart, valley.nValley, valley.nEnd});
    return bins;
}

TEST(LightInfo, FindsTheLevelsOfEachChannel) {
    auto card = Card();
    for (int32_t y = 0; y < 128; ++y) {
        for (int32_t x = 0; x < 256; ++x) card.At(x, y, 2) = 777;
    }
    LightInfoResult info;
    ASSERT_EQ(CLightInfo().GetLightInfo(BufferOf(card.View()), info), S_OK);
    // Column x holds x * x in 127 of its 128 rows. A quarter of the pixels fills about 64 columns,
    // hence 63 * 63 = 3969, and half of them gives 127 * 127 = 16129. Red is 777 everywhere, so
    // its six levels agree.
    const std::pair<ChannelLevels, int32_t> levels[] = {{info.nLevel0001, 0},   {info.nLevel01, 4},
                                                        {info.nLevel25, 3969},  {info.nLevel50, 16129},
                                                        {info.nLevel75, 36481}, {info.nLevelMax, 65025}};
    for (const auto& [found, grey] : levels) EXPECT_EQ(found, (ChannelLevels{grey, grey, 777}));
}

TEST(LightInfo, FindsTheValleyOfTheCard) {
    const LightInfoResult linear = Measure(Card(), EFFECT_VERSION_4),
                          encoded = Measure(Card(), EFFECT_VERSION_8);
    EXPECT_EQ(Bins(linear), (std::vector<std::array<int32_t, 3>>{{0, 5, 255}}));
    EXPECT_EQ(linear.nLevelMax[0], 65025);
    EXPECT_EQ(Bins(encoded), (std::vector<std::array<int32_t, 3>>{{0, 9, 255}}));
    EXPECT_EQ(FindReferenceLevel(encoded.pnLumiDistribution, encoded.vecValleys), 63);
}

TEST(LightInfo, FindsTwoHillsButNoneInFilms) {
    // Odd rows cover bins 40 to 79, even rows 160 to 199. Most pixels have x + y near 39, which
    // puts the tops near 60 and 180, and the dark half of the rows ends the first hill at a share
    // of 0.5.
    const auto hills =
        GreyPicture(40, 40, [](int32_t x, int32_t y) { return 256 * ((y % 2 ? 40 : 160) + (x + y) / 2); });
    const LightInfoResult still = Measure(hills, EFFECT_VERSION_4);
    ASSERT_EQ(still.vecValleys.size(), 2u);
    EXPECT_NEAR(still.vecValleys[0].nValley, 60, 2);
    EXPECT_NEAR(still.vecValleys[1].nValley, 180, 2);
    EXPECT_EQ(still.vecValleys[0].dEndRatio, 0.5);

    // Starts from the still's result, so the empty list proves that old valleys are removed.
    const LightInfoResult film = Measure(hills, EFFECT_VERSION_6, still, PROCESS_VIDEO);
    EXPECT_TRUE(film.vecValleys.empty());
    EXPECT_EQ(film.nLevelMax[0], 65535);
    EXPECT_EQ(film.pnLumiDistribution, still.pnLumiDistribution);
}

}  // namespace
}  // namespace pixora
