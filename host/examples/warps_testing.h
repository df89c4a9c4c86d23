// The records and tasks of warps in pixels, for their tests and benchmarks.
#pragma once

#include <vector>

#include "editor.h"

namespace pixora::host {

using WarpPoints = std::vector<LiquifyPointSetting>;

// One stroke of a brush through places {x, y}.
inline WarpPoints Along(int32_t nMode, int32_t nRadius, int32_t nStrength,
                        const std::vector<std::pair<int32_t, int32_t>>& path, int32_t nMaskID = 1) {
    WarpPoints points;
    for (const auto& [x, y] : path) {
        // empty() is asked before the point goes in, so only the first one carries true: three
        // places give true, false, false.
        points.push_back({nMaskID, x, y, nRadius, nStrength, 0, points.empty(), 0, 0, nMode});
    }
    return points;
}

inline HRESULT SendPoints(Editor& e, const WarpPoints& points) {
    LiquifyMaskInfo record;
    // The record borrows the points, so the vector has to stay alive and unchanged while the
    // engine reads it.
    record.liquifyData = {.pPoints = points.data(), .nCount = static_cast<int32_t>(points.size())};
    return e.Engine().Image_AddEffectInfo(e.ImageID(), e.BufferID(), &record);
}

inline HRESULT EditMesh(Editor& e, int32_t eMode, const std::vector<MeshPoint>& points, int32_t nMeshID = 1,
                        int32_t nSide = 3, int32_t nRadius = 10) {
    MeshDataInfo record;
    // nSide goes in twice, so a mesh described here has equal sides; the count follows from the
    // vector.
    record.meshData = {
        0, eMode, nMeshID, nSide, nSide, static_cast<int32_t>(points.size()), points.data(), nRadius};
    return e.Engine().Image_AddEffectInfo(e.ImageID(), e.BufferID(), &record);
}

inline void PushLiquify(Editor& e, int32_t nWarpMaskID = 1, int32_t nBrushMaskID = 1) {
    e.task.liquifySetting = {0, nWarpMaskID, nBrushMaskID};
    e.Push(TASK_LIQUIFY);
}

inline void PushMeshWarp(Editor& e, int32_t nMeshID = 1) {
    // The default ID is the one EditMesh takes, so a mesh edited under another number needs that
    // number here too.
    e.task.meshWarpSetting = {{nMeshID}, 1};
    e.Push(TASK_MESH_WARP);
}

}  // namespace pixora::host
