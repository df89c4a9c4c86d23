/*
 * Gathers the mask IDs of mesh and liquify tasks in one setting, so that a single task can turn
 * them all into one field. Read adds what one task record names, and MergeFrom then joins the
 * settings of several tasks. Only IDs travel here; the points and meshes themselves stay in the
 * picture's store.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "tasks/task_table.h"
#include "warp/liquify.h"
#include "warp/mesh.h"

namespace pixora {

// All warps of a picture. They become one field of displacements, which the blocks then follow.
struct CWarpGenerateSetting final
    : Setting<CWarpGenerateSetting, CBaseEffectSetting, nullptr, TASK_GENERATE_WARP> {
    static constexpr bool kInfoTask = true;

    std::vector<CMeshWarpSetting> vecMeshSetting;
    std::vector<CLiquifySetting> vecLiquifySetting;

    static auto Parameters(auto& r) { return std::tie(r.vecMeshSetting, r.vecLiquifySetting); }

    void Read(const TrTaskInfo& info) {
        if (info.eTaskID == TASK_LIQUIFY) {
            vecLiquifySetting.emplace_back().ReadRecord(info.liquifySetting);
            return;
        }
        const MeshWarpSetting& meshes = info.meshWarpSetting;
        // The host's count is capped at the length of the ID list, and a negative count adds
        // nothing.
        for (int32_t i = 0; i < std::min(meshes.nCount, kMaxTaskMasks); ++i) {
            vecMeshSetting.emplace_back().nWarpMaskID = meshes.nWarpMaskID[i];
        }
    }

    // Also true for a setting without any warps, as all_of holds for empty lists.
    bool IsNoEffect() const override {
        const auto hasNoEffect = [](const CBaseWarpSetting& setting) { return setting.IsNoEffect(); };
        return std::all_of(vecMeshSetting.begin(), vecMeshSetting.end(), hasNoEffect) &&
               std::all_of(vecLiquifySetting.begin(), vecLiquifySetting.end(), hasNoEffect);
    }

    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* newer = SameTask(other);
        if (!newer) return E_INVALIDARG;
        AppendNew(vecMeshSetting, newer->vecMeshSetting);
        AppendNew(vecLiquifySetting, newer->vecLiquifySetting);
        return S_OK;
    }
};

TaskRows WarpGenerateTasks();

}  // namespace pixora
