/*
 * Checks the curve settings, the tables drawn from them and the pixels mapped through them. Small
 * helpers build a curve from points, from regions or as a finished table. The tests of settings
 * pass a host record through MakeSetting, while the tests of pictures pass single pixels through a
 * mapper that takes and returns blue, green and red in that order. The flag s_lEnableProPhotoRGB
 * is shared by all tests, so the one that clears it has to set it again before it ends.
 */
#include "effects/tone/tone_curve.h"

#include <gmock/gmock.h>

#include "effects/tone/pixel_mapper_testing.h"
#include "runtime/configuration.h"
#include "runtime/memory_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

// With a boundary of 3 the first four entries count: -1 is raised to 0 and 9 lowered to 3. The 77
// lies past the boundary and must not turn up in the setting.
constexpr int32_t kTable[] = {0, 3, -1, 9, 77};

// A record that ReadRecord accepts: the count of 5 exceeds the boundary of 3. It only points at
// kTable, which lives as long as the program.
ChannelSetting ManualCurve() {
    ChannelSetting curve;
    curve.bManual = 1;
    curve.nManualBoundary = 3;
    curve.nManualCount = 5;
    curve.pnManualMappingTable = kTable;
    return curve;
}

// All 20 points count, because ReadRecord sets the coordinates from nPointCount on to zero. With
// bManual at 0 it does not follow the table pointer.
void UsePoints(ChannelSetting& curve) {
    curve.nPointCount = 20;
    curve.bManual = 0;
}

TEST(ToneCurve, Setting) {
    ExpectSettingWorks<CToneCurveRGBSetting>({.nRead = 192},
                                             [](TrTaskInfo& info) { UsePoints(info.toneCurveRGBSetting); });
    ExpectSettingWorks<CToneCurveSetting>({.nRead = 3 * 192}, [](TrTaskInfo& info) {
        // Each channel is read by its own ReadRecord, so each needs a full count and no table.
        for (ChannelSetting& curve : info.toneCurveSetting.channels) UsePoints(curve);
    });
}

TEST(ToneCurve, ReadsOnlyCountedPoints) {
    TrTaskInfo info;
    // The whole array holds 0.5 while ReadRecord zeroes what lies past the count, so counting the
    // 0.5s tells how many points were kept.
    std::fill(std::begin(info.toneCurveRGBSetting.fPointX), std::end(info.toneCurveRGBSetting.fPointX), 0.5f);
    // Counts are clamped to 0..20: -1 becomes 0, and both 21 and INT32_MAX become 20. Unclamped,
    // they would make ReadRecord fill from a place outside the arrays.
    for (const auto& [nCount, nRead] : {std::pair{-1, 0}, {2, 2}, {20, 20}, {21, 20}, {INT32_MAX, 20}}) {
        info.toneCurveRGBSetting.nPointCount = nCount;
        const auto curve = MakeSetting<CToneCurveRGBSetting>(info);
        EXPECT_EQ(curve->nPointCount, nRead) << nCount;
        EXPECT_EQ(std::count(std::begin(curve->fPointX), std::end(curve->fPointX), 0.5f), nRead) << nCount;
    }
}

TEST(ToneCurve, SharesAFinishedTableWithCopiesAndHost) {
    TrTaskInfo info;
    info.toneCurveRGBSetting = ManualCurve();
    const auto curve = MakeSetting<CToneCurveRGBSetting>(info);
    // Entries 0 to 3 of kTable, each clamped to 0..3.
    constexpr int32_t kLimited[] = {0, 3, 0, 3};
    EXPECT_EQ(curve->pnManualMappingTable, SharedArray(kLimited, 4));

    CToneCurveRGBSetting copy = *curve;
    TrTaskInfo answer;
    EXPECT_EQ(copy.GetTrTaskInfo(answer), S_OK);
    const ChannelSetting& exported = answer.toneCurveRGBSetting;
    // Addresses are compared, not values: the copy must export the very table that the first
    // setting holds.
    EXPECT_EQ(exported.pnManualMappingTable, curve->pnManualMappingTable.data());
    EXPECT_TRUE(exported.bManual);
    EXPECT_EQ(exported.nManualBoundary, 3);
    // The count is that of the kept table, not the 5 the host gave. The boundary is again one
    // less.
    EXPECT_EQ(exported.nManualCount, 4);

    const CToneCurveRGBSetting parametric;
    // Asked from both sides, since a finished table on either one must make the two unequal.
    EXPECT_FALSE(curve->IsEqual(&parametric));
    EXPECT_FALSE(parametric.IsEqual(curve.get()));
}

TEST(ToneCurve, IgnoresATableThatIsNotWhole) {
    // Each case breaks one condition of ReadRecord. A boundary of 65536 comes with a count of
    // 65537, so that only the range check can refuse it; kTable has five entries and must not be
    // read that far. A count of 3 is too small because a boundary of 3 needs the entries 0 to 3.
    const std::pair<const char*, void (*)(ChannelSetting&)> cases[] = {
        {"not in use", [](ChannelSetting& curve) { curve.bManual = 0; }},
        {"no table", [](ChannelSetting& curve) { curve.pnManualMappingTable = nullptr; }},
        {"no boundary", [](ChannelSetting& curve) { curve.nManualBoundary = 0; }},
        {"boundary too large",
         [](ChannelSetting& curve) { curve.nManualBoundary = 65536, curve.nManualCount = 65537; }},
        {"too few entries", [](ChannelSetting& curve) { curve.nManualCount = 3; }},
    };
    for (const auto& [name, spoil] : cases) {
        TrTaskInfo info;
        info.toneCurveSetting.channels[1] = ManualCurve();
        spoil(info.toneCurveSetting.channels[1]);
        // The channel after the spoiled one has a value of its own, which shows that a refused
        // table does not stop the reading of the rest.
        info.toneCurveSetting.channels[2].nLights = 5;
        const auto curves = MakeSetting<CToneCurveSetting>(info);
        EXPECT_TRUE(curves->ChannelSetting[1].pnManualMappingTable.empty()) << name;
        EXPECT_EQ(curves->ChannelSetting[2].nLights, 5) << name;
    }
}

// Stores the points as given, without a check of order or range, so that tests can also build
// curves that must be refused. More than kMaxPoints would run past the arrays.
CToneCurveRGBSetting Curve(std::initializer_list<std::pair<float, float>> points) {
    CToneCurveRGBSetting curve;
    for (const auto& [x, y] : points) {
        curve.fPointX[curve.nPointCount] = x;
        curve.fPointY[curve.nPointCount++] = y;
    }
    return curve;
}

CToneCurveRGBSetting Regions(int32_t highlights, int32_t lights, int32_t darks, int32_t shadows) {
    CToneCurveRGBSetting curve;
    curve.nHighlights = highlights;
    curve.nLights = lights;
    curve.nDarks = darks;
    curve.nShadows = shadows;
    return curve;
}

const CToneCurveRGBSetting kBright = Curve({{0, 0}, {0.5f, 0.6f}, {1, 1}});

using MapCurves = testing::PixelMapper<ToneCurveTasks>;

TEST(ToneCurve, MapsKnownTones) {
    MapCurves map;
    // One curve for all channels must leave a grey pixel grey, so a single sample can stand for
    // the result.
    const auto mapGrey = [&](const CToneCurveRGBSetting& curve, int32_t tone) {
        const auto [b, g, r] = map(curve, {tone, tone, tone});
        EXPECT_TRUE(b == g && g == r);
        return g;
    };
    const CToneCurveRGBSetting regions = Regions(-40, 20, -10, 30);
    // The samples are linear while the curve is drawn as the eye sees it, so these results cannot
    // be read straight off the points.
    EXPECT_NEAR(14953, mapGrey(kBright, 10000), 2);
    EXPECT_NEAR(46511, mapGrey(kBright, 40000), 2);
    EXPECT_NEAR(10665, mapGrey(regions, 10000), 2);
    EXPECT_NEAR(39137, mapGrey(regions, 40000), 2);

    // Pictures may also keep the 8 bits that curves are drawn over.
    s_lEnableProPhotoRGB = 0;
    // Here the result is the drawn curve itself: the point at 0.5 lifts 128 to 0.6 * 255 = 153.
    EXPECT_EQ(153, mapGrey(kBright, 128));
    CToneCurveSetting green;
    green.ChannelSetting[1] = kBright;
    // Only green has a curve. Red and blue keep their defaults and must come out as they went in.
    EXPECT_EQ((MapCurves::Pixel{128, 153, 128}), MapCurves()(green, {128, 128, 128}));
    // Later tests work with 16-bit samples and need the flag back.
    s_lEnableProPhotoRGB = 1;

    // The channels' curves differ in all, also in their largest value.
    CToneCurveSetting channels;
    // Red has no curve, only a smaller largest value. Its sample of 30000 must still pass
    // unchanged and not be cut to 255.
    channels.ChannelSetting[0].nMaxValue = 255;
    channels.ChannelSetting[1] = kBright;
    channels.ChannelSetting[2] = regions;
    // ChannelSetting starts with red but a pixel with blue, so 40000 runs through the curve at
    // index 2 and gives 39137, as it does in the grey test above.
    const auto [b, g, r] = MapCurves()(channels, {40000, 10000, 30000});
    EXPECT_NEAR(39137, b, 2);
    EXPECT_NEAR(14953, g, 2);
    EXPECT_EQ(30000, r);
}

TEST(ToneCurve, DrawsForDisplayWithoutGamma) {
    CBasicAdjuster curve;
    CToneCurveRGBSetting setting = kBright;
    setting.nMaxValue = 255;
    EXPECT_EQ(S_OK, CToneCurveControl::m_fnGenerateCurveTable(setting, false, curve));
    // Tables run from 0 to nMaxValue inclusive, hence 256 entries for 255.
    ASSERT_EQ(256u, curve.Table().size());
    EXPECT_EQ(153u, curve.Table()[128]);
    // The values just outside of what is accepted at either end must give an error instead of a
    // table.
    for (const int32_t nMaxValue : {-1, 65536}) {
        setting.nMaxValue = nMaxValue;
        EXPECT_EQ(E_INVALIDARG, CToneCurveControl::m_fnGenerateCurveTable(setting, false, curve));
    }
}

// Strong lights push a pivot to the very top, where rounding must not push it over.
TEST(ToneCurve, StrongLightsHaveACurveForEverySplit) {
    // Lights, darks and middle split. The shadow split is set to 0.1 below, so that the splits
    // stay strictly increasing with a middle one near 0.21.
    const std::tuple<int32_t, int32_t, float> cases[] = {
        {99, 84, 0.235900253f}, {99, 42, 0.210940525f}, {94, 94, 0.213889301f}};
    for (const auto& [lights, darks, split] : cases) {
        CToneCurveRGBSetting curve = Regions(0, lights, darks, 0);
        curve.fShadowSplit = 0.1f;
        curve.fMiddleSplit = split;
        CBasicAdjuster table;
        EXPECT_EQ(S_OK, CToneCurveControl::m_fnGenerateCurveTable(curve, true, table)) << split;
        // The curve must still end exactly at the top of its range.
        EXPECT_EQ(65535u, table.Table()[65535]);
    }
}

TEST(ToneCurve, AFinishedTableReplacesAllOfAnEarlierCurve) {
    MapCurves map;
    // The same mapper draws kBright first, so anything left over from that curve would show in the
    // results below.
    map(kBright, {0, 0, 0});
    CToneCurveRGBSetting manual;
    // The last index is 3, which makes the table cover 0..3. An input of 1 becomes 2, while 10000
    // lies beyond the table and stays as it is.
    manual.pnManualMappingTable = SharedArray(std::vector<int32_t>{3, 2, 1, 0});
    EXPECT_FALSE(manual.IsNoEffect());
    EXPECT_EQ(2, map(manual, {1, 1, 1})[0]);
    EXPECT_EQ(10000, map(manual, {10000, 10000, 10000})[0]);
}

// A curve that has no effect is also the identity as one of three channels.
TEST(ToneCurve, LeavesOutWhatChangesNothingOrIsOutOfRange) {
    // Lights of 20 change the picture by themselves. If a curve built here has no effect, its
    // splits are the reason.
    const auto splits = [](float shadows, float middle, float highlights) {
        CToneCurveRGBSetting curve = Regions(0, 20, 0, 0);
        curve.fShadowSplit = shadows;
        curve.fMiddleSplit = middle;
        curve.fHighlightSplit = highlights;
        return curve;
    };
    // The flag is the expected answer of IsNoEffect. Refused are a single point, points whose x
    // does not strictly increase, coordinates outside 0..1, regions beyond 100 either way, and
    // splits that are equal, out of order or out of their ranges. The splits 0.1, 0.2, 0.3 and
    // 0.7, 0.8, 0.9 sit exactly on their limits and still count.
    const std::pair<CToneCurveRGBSetting, bool> cases[] = {
        {Curve({}), true},
        {Curve({{0.5f, 0.6f}}), true},
        {Curve({{0.2f, 0.2f}, {0.1f, 0.1f}}), true},
        {Curve({{0, 0}, {0.5f, 0.6f}, {0.5f, 0.7f}, {1, 1}}), true},
        {Curve({{0, 0}, {0.5f, 1.1f}, {1, 1}}), true},
        {Curve({{-0.1f, 0}, {1, 1}}), true},
        {Curve({{0, 0.1f}, {1, 1}}), false},
        {Regions(101, 0, 0, 0), true},
        {Regions(0, -101, 0, 0), true},
        {Regions(100, -100, 100, -100), false},
        {splits(0.7f, 0.8f, 0.9f), false},
        {splits(0.1f, 0.2f, 0.3f), false},
        {splits(0.05f, 0.5f, 0.75f), true},
        {splits(0.25f, 0.85f, 0.9f), true},
        {splits(0.25f, 0.5f, 0.95f), true},
        {splits(0.5f, 0.5f, 0.75f), true},
        {splits(0.25f, 0.6f, 0.5f), true},
    };
    MapCurves map;
    for (const auto& [curve, bNoEffect] : cases) {
        const auto index = &curve - &cases[0].first;
        EXPECT_EQ(bNoEffect, curve.IsNoEffect()) << index;
        CToneCurveSetting channels;
        channels.ChannelSetting[2] = curve;
        EXPECT_EQ(bNoEffect, channels.IsNoEffect()) << index;
        // A curve on red gives the setting an effect in every case, so the picture is mapped even
        // when the curve on blue is refused.
        channels.ChannelSetting[0] = kBright;
        EXPECT_FALSE(channels.IsNoEffect());
        const auto bgr = map(channels, {20000, 0, 10000});
        // Blue comes first in the result. It keeps its 20000 exactly when its curve has no effect,
        // and red gets its 14953 either way.
        EXPECT_EQ(bNoEffect, bgr[0] == 20000) << index;
        EXPECT_NEAR(14953, bgr[2], 2) << index;
    }
}

TEST(ToneCurve, AnswersMissingMemory) {
    testing::RefuseEachAllocation([](testing::Refusal& refusal) {
        const HRESULT hr = refusal.During([] {
            CToneCurveRGBData data;
            return CToneCurveControl().GenerateEffectData(kBright, data);
        });
        // Both directions count: a refused allocation must be reported, and without a refusal the
        // call must succeed.
        EXPECT_EQ(refusal.Happened(), FAILED(hr));
    });
}

TEST(ToneCurve, FindsAPixelOnTheCurves) {
    double weights[4];
    CToneCurveControl::GetTonePixelMap({100, 30000, 65535}, 65535, weights);
    // The first weight is the median sample, 30000, not the mean. The others follow in the order
    // of the channels.
    EXPECT_THAT(weights, ::testing::ElementsAre(30000 / 65535.0, 100 / 65535.0, 30000 / 65535.0, 1.0));
}

}  // namespace
}  // namespace pixora
