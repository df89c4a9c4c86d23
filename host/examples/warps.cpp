// Warps: strokes of the liquify brush, and meshes.
#include "example.h"

namespace pixora::host {
namespace {

struct WarpBrush {
    int32_t maskID;
    LiquifyMode mode;
    double radius;
    int32_t strength = 100;
};

void SendStroke(Editor& e, const WarpBrush& brush, const std::vector<Place>& path) {
    std::vector<LiquifyPointSetting> points;
    for (const Place& place : path) {
        points.push_back({.nMaskID = brush.maskID,
                          .nX = e.X(place.x),
                          .nY = e.Y(place.y),
                          .nRadius = e.Length(brush.radius),
                          .nStrength = brush.strength,
                          .bStrokeStart = points.empty(),
                          .nMode = brush.mode});
    }
    LiquifyMaskInfo record;
    record.liquifyData = {.pPoints = points.data(), .nCount = static_cast<int32_t>(points.size())};
    e.Send(record);
}

// A brush that rests acts with each point.
std::vector<Place> Resting(Place place, size_t times) {
    return std::vector(times + 1, place);
}

// The sky is pushed across the rocket, which is protected. The foot of one tower swells, that of another
// shrinks, and the restoring brush takes back a part of the push.
void Liquify(Editor& e) {
    const int32_t strokes = e.NewMaskID(), protection = e.NewMaskID(), strength = e.Slider(80);
    SendStroke(e, {protection, LIQUIFY_PROTECT, .045}, {{.503, .28}, {.503, .95}});
    SendStroke(e, {strokes, LIQUIFY_PUSH, .2, strength / 2}, {{.12, .4}, {.4, .42}, {.85, .4}});
    SendStroke(e, {strokes, LIQUIFY_RADIAL_1, .12, strength}, Resting({.3, .82}, 7));
    SendStroke(e, {strokes, LIQUIFY_RADIAL_2, .12, strength}, Resting({.72, .82}, 7));
    SendStroke(e, {strokes, LIQUIFY_RESTORE, .14, strength}, Resting({.9, .4}, 3));
    e.task.liquifySetting = {.nWarpMaskID = strokes, .nBrushMaskID = protection};
    e.Push(TASK_LIQUIFY);
}

void SendMesh(Editor& e, MeshData mesh, const std::vector<MeshPoint>& points) {
    MeshDataInfo record;
    record.meshData = mesh;
    record.meshData.pMeshPoints = points.data();
    record.meshData.nPointCount = static_cast<int32_t>(points.size());
    e.Send(record);
}

// The control points, row after row, of a mesh that has at most this many each way.
std::vector<MeshPoint> ControlPoints(Editor& e, int32_t meshID, int32_t most) {
    std::vector<MeshPoint> points(most * most);
    MeshTableInfo table{
        .nWarpMeshID = meshID, .nRows = most, .nColumns = most, .pMeshCtlPoints = points.data()};
    Check(e.Engine().Mesh_QueryMeshTable(e.ImageID(), &table));
    points.resize(table.nRows * table.nColumns);
    return points;
}

MeshPoint Dragged(MeshPoint point, int32_t dx, int32_t dy) {
    return {point.nSrcX, point.nSrcY, point.nDstX + dx, point.nDstY + dy};
}

void PushMesh(Editor& e, int32_t meshID) {
    e.task.meshWarpSetting = {.nWarpMaskID = {meshID}, .nCount = 1};
    e.Push(TASK_MESH_WARP);
}

// The four inner points of a grid are turned about the centre.
void Mesh(Editor& e) {
    const MeshData grid{.eMeshMode = MESH_GRID_MOVE, .nWarpMaskID = e.NewMaskID(), .nRows = 4, .nColumns = 4};
    const int32_t way = e.Slider(e.Length(.06));
    SendMesh(e, grid, {});
    const std::vector<MeshPoint> p = ControlPoints(e, grid.nWarpMaskID, 4);
    SendMesh(e, grid,
             {Dragged(p[5], way, 0), Dragged(p[6], 0, way), Dragged(p[10], -way, 0), Dragged(p[9], 0, -way)});
    PushMesh(e, grid.nWarpMaskID);
}

// A click adds a point. The user drags it, and the engine says how far it may go.
void FreeMesh(Editor& e) {
    MeshData mesh{.eMeshMode = MESH_FREE_ADD, .nWarpMaskID = e.NewMaskID(), .nRadius = e.Length(.02)};
    const int32_t dx = e.Slider(e.X(.15)), dy = e.Slider(e.Y(.12));
    const MeshPoint click{.nDstX = e.X(.45), .nDstY = e.Y(.4)};
    int32_t mayAdd = 0;
    Check(e.Engine().Mesh_IsEnableAddMeshPoint(e.ImageID(), mesh.nWarpMaskID, &click, mesh.nRadius, &mayAdd));
    if (!mayAdd) return;
    SendMesh(e, mesh, {click});

    MeshPoint point = Dragged(ControlPoints(e, mesh.nWarpMaskID, 3)[4], dx, dy);
    Check(e.Engine().Mesh_QueryValidMeshPoint(e.ImageID(), mesh.nWarpMaskID, mesh.nRadius, &point));
    mesh.eMeshMode = MESH_FREE_MOVE;
    SendMesh(e, mesh, {point});
    PushMesh(e, mesh.nWarpMaskID);
}

// The user sees what is protected.
void WarpMask(Editor& e) {
    const int32_t protection = e.NewMaskID();
    SendStroke(e, {protection, LIQUIFY_PROTECT, .1}, {{.44, .2}, {.44, .3}, {.3, .6}});
    e.task.showMaskSetting = {.mask = {MASK_TYPE_WARP, protection},
                              .color = {0, e.Slider(120), e.Slider(255), 255, SRGB_SPACE}};
    e.Push(TASK_SHOW_MASK);
}

const Examples kExamples{
    {"liquify", Liquify, kLandscape},
    {"mesh", Mesh, kLandscape},
    {"free_mesh", FreeMesh, kStill},
    {"warp_mask", WarpMask, kPortrait},
};

}  // namespace
}  // namespace pixora::host
