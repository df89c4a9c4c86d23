#include "effects/tone/tone_curve.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

constexpr int32_t kTable[] = {0, 3, -1, 9, 77};

ChannelSetting ManualCurve() {
    ChannelSetting curve;
    curve.bManual = 1;
    curve.nManualBoundary = 3;
    curve.nManualCount = 5;
    curve.pnManualMappingTable = kTable;
    return curve;
}

void UsePoints(ChannelSetting& curve) {
    curve.nPointCount = 20;
    curve.bManual = 0;
}

TEST(ToneCurve, Setting) {
    ExpectSettingWorks<CToneCurveRGBSetting>({.nRead = 192},
                                             [](TrTaskInfo& info) { UsePoints(info.toneCurveRGBSetting); });
    ExpectSettingWorks<CToneCurveSetting>({.nRead = 3 * 192}, [](TrTaskInfo& info) {
        for (ChannelSetting& curve : info.toneCurveSetting.channels) UsePoints(curve);
    });
}

TEST(ToneCurve, ReadsOnlyCountedPoints) {
    TrTaskInfo info;
    std::fill(std::begin(info.toneCurveRGBSetting.fPointX), std::end(info.toneCurveRGBSetting.fPointX), 0.5f);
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
    constexpr int32_t kLimited[] = {0, 3, 0, 3};
    EXPECT_EQ(curve->pnManualMappingTable, SharedArray(kLimited, 4));

    CToneCurveRGBSetting copy;
    EXPECT_EQ(copy.CopyFrom(curve.get()), S_OK);
    TrTaskInfo answer;
    EXPECT_EQ(copy.GetTrTaskInfo(answer), S_OK);
    const ChannelSetting& exported = answer.toneCurveRGBSetting;
    EXPECT_EQ(exported.pnManualMappingTable, curve->pnManualMappingTable.data());
    EXPECT_TRUE(exported.bManual);
    EXPECT_EQ(exported.nManualBoundary, 3);
    EXPECT_EQ(exported.nManualCount, 4);

    const CToneCurveRGBSetting parametric;
    EXPECT_FALSE(curve->IsEqual(&parametric));
    EXPECT_FALSE(parametric.IsEqual(curve.get()));
}

TEST(ToneCurve, IgnoresATableThatIsNotWhole) {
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
        info.toneCurveSetting.channels[2].nLights = 5;
        const auto curves = MakeSetting<CToneCurveSetting>(info);
        EXPECT_TRUE(curves->ChannelSetting[1].pnManualMappingTable.empty()) << name;
        EXPECT_EQ(curves->ChannelSetting[2].nLights, 5) << name;
    }
}

}  // namespace
}  // namespace pixora
