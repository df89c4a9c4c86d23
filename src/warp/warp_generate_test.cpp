/*
 * Checks how the warp setting is read from task records, compared, and merged across tasks of both
 * kinds.
 */
#include "warp/warp_generate.h"

#include <numeric>

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(WarpGenerate, Setting) {
    ExpectSettingWorks<CWarpGenerateSetting>({.nRead = 0, .nCompared = 12}, [](TrTaskInfo& info) {
        FillRecord(info, &TrTaskInfo::meshWarpSetting);
        info.meshWarpSetting.nCount = 3;
    });
    ExpectSettingWorks<CWarpGenerateSetting>({.nRead = 0, .nCompared = 12}, [](TrTaskInfo& info) {
        FillRecord(info, &TrTaskInfo::liquifySetting);
        info.eTaskID = TASK_LIQUIFY;
    });
}

TEST(WarpGenerate, CollectsTheWarpsOfAllTasks) {
    TrTaskInfo info;
    info.eTaskID = TASK_LIQUIFY;
    const auto warps = MakeSetting<CWarpGenerateSetting>(info);
    EXPECT_TRUE(warps->IsNoEffect());

    info.liquifySetting.nBrushMaskID = 2;
    EXPECT_FALSE(MakeSetting<CWarpGenerateSetting>(info)->IsNoEffect());

    // The brush ID set above is still in the record. It must not count, because the task ID alone
    // decides which part is read.
    info.eTaskID = TASK_MESH_WARP;
    EXPECT_TRUE(MakeSetting<CWarpGenerateSetting>(info)->IsNoEffect());
    // A count far beyond the list must stop at its 46 places.
    info.meshWarpSetting.nCount = INT32_MAX;
    std::iota(std::begin(info.meshWarpSetting.nWarpMaskID), std::end(info.meshWarpSetting.nWarpMaskID), 0);
    const auto meshes = MakeSetting<CWarpGenerateSetting>(info);
    EXPECT_EQ(meshes->vecMeshSetting.size(), 46u);

    // A host may push them for each render.
    for (int nPushes = 0; nPushes < 2; ++nPushes) EXPECT_EQ(warps->MergeFrom(meshes.get()), S_OK);
    // Pushing the same meshes twice must not double them, and must leave the liquify entry alone.
    EXPECT_EQ(warps->vecLiquifySetting.size(), 1u);
    EXPECT_EQ(warps->vecMeshSetting.size(), 46u);
    EXPECT_FALSE(warps->IsNoEffect());
    // A single mesh setting is another type than the collected one, so it cannot be merged.
    EXPECT_EQ(warps->MergeFrom(&warps->vecMeshSetting[0]), E_INVALIDARG);
}

}  // namespace
}  // namespace pixora
