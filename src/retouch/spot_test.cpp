#include "retouch/spot.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Spot, Setting) {
    ExpectSettingWorks<CSpotRemoveSetting>({.nRead = 32});
    ExpectSettingWorks<CSpotGenerateSetting>(
        {.nRead = 0, .nCompared = 32}, [](TrTaskInfo& info) { FillRecord(info, &TrTaskInfo::spotSetting); });
}

TEST(Spot, NewSpotsFollowEarlierOnes) {
    TrTaskInfo info;
    info.spotSetting.nRadius = 1;
    const auto spots = MakeSetting<CSpotGenerateSetting>(info);
    info.spotSetting.nRadius = 2;
    const auto more = MakeSetting<CSpotGenerateSetting>(info);

    EXPECT_EQ(spots->MergeFrom(more.get()), S_OK);
    ASSERT_EQ(spots->vecSpotSetting.size(), 2u);
    EXPECT_EQ(spots->vecSpotSetting[0].nRadius, 1);
    EXPECT_EQ(spots->vecSpotSetting[1].nRadius, 2);
    EXPECT_FALSE(spots->IsEqual(more.get()));
    EXPECT_EQ(spots->MergeFrom(&more->vecSpotSetting[0]), E_INVALIDARG);
}

}  // namespace
}  // namespace pixora
