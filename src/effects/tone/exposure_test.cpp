#include "effects/tone/exposure.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

CExposureSetting MakeExposure(double dExposure, std::initializer_list<double> masks) {
    CExposureSetting setting;
    setting.dExposure = dExposure;
    for (const double dMask : masks) {
        setting.AddMask({MASK_TYPE_BRUSH, 1});
        setting.vecMaskSetting.push_back({dMask});
    }
    return setting;
}

TEST(Exposure, Setting) {
    ExpectSettingWorks<CExposureSetting>({.nRead = 8}, [](TrTaskInfo& info) {
        info.toneSetting.dExposure = info.toneMaskSetting.dExposure = 1.5;
    });
    ExpectSettingWorks<CCameraCorrectExpSetting>({.nRead = 0, .nCompared = 8});
}

TEST(Exposure, ComesFromTheTaskAndGoesBackToBothPlaces) {
    TrTaskInfo info;
    info.toneSetting.dExposure = 1.5;
    info.cameraCorrectSetting.dExposure = 0.5;
    info.toneMaskSetting.nCount = 1;

    info.eTaskID = TASK_TONE;
    const auto tone = MakeSetting<CExposureSetting>(info);
    EXPECT_EQ(tone->dExposure, 1.5);
    EXPECT_EQ(tone->dCameraCorrectExposure, 0.0);
    EXPECT_EQ(tone->vecMaskSetting.size(), 1u);
    TrTaskInfo answer;
    EXPECT_EQ(tone->GetTrTaskInfo(answer), S_OK);
    EXPECT_EQ(answer.toneSetting.dExposure, 1.5);
    EXPECT_EQ(answer.toneMaskSetting.dExposure, 1.5);

    info.eTaskID = TASK_CAMERA_CORRECT;
    const auto camera = MakeSetting<CExposureSetting>(info);
    EXPECT_EQ(camera->dExposure, 0.0);
    EXPECT_EQ(camera->dCameraCorrectExposure, 0.5);
    EXPECT_TRUE(camera->vecMaskSetting.empty());
    EXPECT_FALSE(camera->IsEqualParam(tone.get()));
}

TEST(Exposure, MergeKeepsWhatTheNewerTaskDoesNotSet) {
    CExposureSetting setting = MakeExposure(1.0, {0.5, 0.7});
    setting.dCameraCorrectExposure = 2.0;
    const CExposureSetting before = setting;

    const CExposureSetting neutral = MakeExposure(0.0, {0.0});
    EXPECT_EQ(setting.MergeFrom(&neutral), S_OK);
    EXPECT_TRUE(setting.IsEqual(&before));

    const CExposureSetting update = MakeExposure(-1.0, {0.3});
    EXPECT_EQ(setting.MergeFrom(&update), S_OK);
    EXPECT_EQ(setting.dExposure, -1.0);
    EXPECT_EQ(setting.dCameraCorrectExposure, 2.0);
    EXPECT_EQ(setting.vecMaskID.size(), 1u);
    EXPECT_EQ(setting.vecMaskSetting.size(), 1u);

    EXPECT_EQ(setting.MergeFrom(&setting), S_OK);
    EXPECT_EQ(setting.vecMaskSetting.size(), 1u);
    EXPECT_EQ(setting.MergeFrom(nullptr), E_INVALIDARG);
}

TEST(Exposure, EffectDataDoesNotDependOnMasks) {
    const CExposureSetting a = MakeExposure(1.0, {0.5}), b = MakeExposure(1.0, {0.7});
    EXPECT_FALSE(a.IsEqual(&b));
    EXPECT_TRUE(a.IsEqualParam(&b));
}

}  // namespace
}  // namespace pixora
