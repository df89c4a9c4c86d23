/*
 * Checks that level settings are read and clamped, that their curves go through the given pairs in
 * both bit depths, and that bad levels and refused allocations come back as errors. The pixel
 * tests run the tasks through PixelMapper, while the failure tests call GenerateEffectData
 * directly. One test switches s_lEnableProPhotoRGB, which the code under test reads as well, and
 * has to put it back.
 */
#include "effects/tone/levels.h"

#include <cmath>

#include "effects/tone/pixel_mapper_testing.h"
#include "runtime/configuration.h"
#include "runtime/memory_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Levels, Setting) {
    ExpectSettingWorks<CToneLevelSetting>({.nRead = 120},
                                          [](TrTaskInfo& info) { info.levelSetting.nCount = 5; });
    ExpectSettingWorks<CToneLevelRGBSetting>({.nRead = 40},
                                             [](TrTaskInfo& info) { info.levelRGBSetting.nCount = 5; });
}

TEST(Levels, ReadsNoMorePairsThanTheRecordHolds) {
    TrTaskInfo info;
    // A negative count is raised to 0, and 6 or INT32_MAX comes down to kMaxLevelPivots.
    for (const auto& [nCount, nRead] : {std::pair{-1, 0}, {3, 3}, {5, 5}, {6, 5}, {INT32_MAX, 5}}) {
        info.levelSetting.nCount = info.levelRGBSetting.nCount = nCount;
        EXPECT_EQ(MakeSetting<CToneLevelSetting>(info)->nCount, nRead) << nCount;
        EXPECT_EQ(MakeSetting<CToneLevelRGBSetting>(info)->nCount, nRead) << nCount;
    }
}

TEST(Levels, CurvesPassThroughTheirPairs) {
    CToneLevelSetting channels;
    channels.nCount = 4;
    channels.channels[0] = {{0, 64, 128, 255}, {0, 80, 128, 255}};
    channels.channels[1] = {{0, 64, 128, 255}, {0, 64, 140, 255}};
    channels.channels[2] = {{10, 64, 128, 240}, {0, 64, 128, 255}};
    CToneLevelRGBSetting all;
    all.nCount = 4;
    all.pivots = channels.channels[1];
    testing::PixelMapper<LevelTasks> map;
    testing::PixelMapper<LevelTasks> mapAll;
    using Pixel = std::array<int32_t, 3>;
    const auto linear = [](int level) {
        return static_cast<int32_t>(std::lround(65535 * std::pow(level / 255.0, 1.8)));
    };
    // Pixels run blue, green, red, but channels[0] is red. 18953 is level 128, and green alone
    // meets a curve that lifts it, to 140.
    EXPECT_EQ((Pixel{18953, linear(140), 18953}), map(channels, {18953, 18953, 18953}));
    EXPECT_EQ((Pixel{0, linear(64), linear(80)}), map(channels, {linear(10), linear(64), linear(64)}));
    EXPECT_EQ((Pixel{65535, 65535, 65535}), map(channels, {linear(240), 65535, 65535}));
    EXPECT_EQ((Pixel{linear(140), linear(64), 65535}), mapAll(all, {18953, linear(64), 65535}));

    // Pictures may also keep the 8 bits that levels count in.
    s_lEnableProPhotoRGB = 0;
    EXPECT_EQ((Pixel{0, 140, 80}), map(channels, {10, 128, 64}));
    EXPECT_EQ((Pixel{140, 64, 255}), mapAll(all, {128, 64, 255}));
    // The range check in DrawLevels runs on 16-bit work only, so the switch has to be back before
    // the bad levels are tried.
    s_lEnableProPhotoRGB = 1;

    const auto data = std::make_unique<CToneLevelData>();
    CToneLevelRGBData dataRGB;
    for (const int32_t level : {-1, 256}) {
        // The fourth pair is the last one counted; one setting gets a bad output, the other a bad
        // input.
        channels.channels[2].nOutput[3] = all.pivots.nInput[3] = level;
        EXPECT_EQ(E_INVALIDARG, CToneLevelControl().GenerateEffectData(channels, *data));
        EXPECT_EQ(E_INVALIDARG, CToneLevelControl().GenerateEffectData(all, dataRGB));
    }
}

TEST(Levels, AnswersMissingMemory) {
    testing::RefuseEachAllocation([](testing::Refusal& refusal) {
        const HRESULT hr = refusal.During([] {
            CToneLevelRGBSetting all;
            all.nCount = 3;
            all.pivots = {{0, 64, 255}, {0, 80, 255}};
            CToneLevelRGBData data;
            return CToneLevelControl().GenerateEffectData(all, data);
        });
        EXPECT_EQ(refusal.Happened(), FAILED(hr));
    });
}

TEST(Levels, WithoutAChangedPairThereIsNoEffect) {
    CToneLevelSetting channels;
    CToneLevelRGBSetting all;
    // Only the third pair differs, so counts of 0 and 2 leave it out and 3 brings it in.
    channels.channels[2].nInput[2] = all.pivots.nInput[2] = 1;
    for (const int32_t nCount : {0, 2, 3}) {
        channels.nCount = all.nCount = nCount;
        EXPECT_EQ(nCount < 3, channels.IsNoEffect());
        EXPECT_EQ(nCount < 3, all.IsNoEffect());
    }
}

}  // namespace
}  // namespace pixora
