/*
 * Tests how settings are read from the host's record, written back, compared, copied and checked
 * for finite numbers, and how shared arrays compare. The mask tests use a small setting with two
 * parameters per mask, which MakeSetting mostly fills from a record.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "tasks/buffer_settings.h"
#include "tasks/masked_setting.h"
#include "tasks/no_setting_task.h"
#include "tasks/setting_testing.h"
#include "tasks/shared_array.h"

namespace pixora {
namespace {

using testing::ElementsAre;
using testing::Pair;

struct ToneMasks final : MaskedSetting<ToneMasks, &TrTaskInfo::toneMaskSetting, TASK_TONE_MASK> {
    static auto Parameters(auto& r) { return std::tie(r.dExposure, r.nBrightness); }
};

TEST(Setting, BufferSettings) {
    // nCompared defaults to nRead, so a change in any of the 40 bytes must also make two settings
    // unequal.
    ExpectSettingWorks<COutputBufferSetting>({.nRead = 40});

    CCacheBufferSetting cache(SNAPSHOT_CACHE);
    cache.eEffectVersion = EFFECT_VERSION_7;
    const auto copy = cache.DeepCopy();
    EXPECT_TRUE(copy->IsEqual(&cache));
    // The copy is back at version 3 while the original has 7, yet they are equal: the version is
    // not compared here.
    EXPECT_EQ(copy->eEffectVersion, EFFECT_VERSION_3);
    const CCacheBufferSetting other(TAT_MAP_CACHE);
    EXPECT_FALSE(other.IsEqual(&cache));
    TrTaskInfo info;
    EXPECT_EQ(cache.GetTrTaskInfo(info), E_INVALIDARG);
    // A refused call leaves the record untouched.
    EXPECT_EQ(info.eTaskID, TASK_NONE);
}

TEST(Setting, TaskWithoutParameters) {
    CNoSettingTask task(TASK_HSL_TAT_MAP, EFFECT_VERSION_4);
    const CNoSettingTask other(TASK_TONE_CURVE_TAT_MAP);
    EXPECT_TRUE(task.IsEqual(task.DeepCopy().get()));
    EXPECT_FALSE(task.IsEqual(&other));
    EXPECT_EQ(task.MergeFrom(task.DeepCopy().get()), S_OK);
    EXPECT_EQ(task.MergeFrom(&other), E_INVALIDARG);
    EXPECT_EQ(task.MergeFrom(nullptr), E_INVALIDARG);

    TrTaskInfo info;
    EXPECT_EQ(task.GetTrTaskInfo(info), S_OK);
    EXPECT_EQ(info.eTaskID, TASK_HSL_TAT_MAP);
    // The task has version 4 but hands back only its identifier, so the record keeps the version
    // it was made with.
    EXPECT_EQ(info.eEffectVersion, EFFECT_VERSION_LATEST);
}

TEST(Setting, ReadsNoMoreMasksThanTheRecordHolds) {
    TrTaskInfo info;
    // The host's count is clamped to the 46 entries of the record: -1 gives 0, and 47 gives 46.
    // Otherwise reading would run past the array.
    for (const auto& [nCount, nMasks] : {std::pair{-1, 0}, {0, 0}, {46, 46}, {47, 46}, {INT32_MAX, 46}}) {
        info.toneMaskSetting.nCount = nCount;
        EXPECT_EQ(MakeSetting<ToneMasks>(info)->vecMaskSetting.size(), nMasks) << nCount;
    }
}

TEST(Setting, ListsAllWarpMasksAsOne) {
    ToneMasks setting;
    setting.AddMask({MASK_TYPE_WARP, 3});
    setting.AddMask({TASK_BRUSH, 4});
    setting.AddMask({MASK_TYPE_WARP, 5});
    // Warp masks 3 and 5 become one entry with identifier 0 at the place of the first, and
    // TASK_BRUSH is listed by its mask type.
    EXPECT_EQ(setting.GetMaskList(), (std::vector<MaskRef>{{MASK_TYPE_WARP, 0}, {MASK_TYPE_BRUSH, 4}}));
}

TEST(Setting, FindsNumbersThatAreNotFinite) {
    TrTaskInfo info;
    info.toneMaskSetting.nCount = 2;
    EXPECT_TRUE(MakeSetting<ToneMasks>(info)->IsFinite());
    info.toneMaskSetting.entries[1].dExposure = std::numeric_limits<double>::quiet_NaN();
    EXPECT_FALSE(MakeSetting<ToneMasks>(info)->IsFinite());
    // The bad number stands in entry 1, which a count of 1 leaves out.
    info.toneMaskSetting.nCount = 1;
    EXPECT_TRUE(MakeSetting<ToneMasks>(info)->IsFinite());
}

TEST(Setting, SharedArraysCompareTheirValues) {
    const int32_t values[] = {1, 2, 3};
    const SharedArray<int32_t> array(values, 3), same(values, 3), shorter(values, 2), copy = array;
    // A copy shares the storage, while an array made separately from equal values has its own.
    EXPECT_EQ(copy.data(), array.data());
    EXPECT_EQ(array, same);
    EXPECT_NE(array, shorter);
    EXPECT_NE(array, SharedArray<int32_t>());
}

}  // namespace
}  // namespace pixora
