// What a host does with the control points of a mesh, and what it asks while the user drags them.
#pragma once

#include "warp/mesh.h"

namespace pixora {

// Unmoved points, evenly over a picture.
MeshTable RegularMesh(MeshType eMeshType, int32_t nRows, int32_t nColumns, int32_t nWidth, int32_t nHeight);

// Whether the record edits this table. Otherwise it begins a fresh one.
bool ContinuesMesh(const MeshData& meshData, const MeshTable& table);
MeshTable FreshMesh(const MeshData& meshData, int32_t nWidth, int32_t nHeight);

// Moves, adds or deletes the points of the record. A failure leaves the table half edited.
HRESULT ApplyMeshPoints(const MeshData& meshData, MeshTable& table);

// Brings the point's destination to where it keeps nRadius from its neighbours. E_INVALIDARG: its source is
// no control point.
HRESULT QueryValidMeshPoint(const MeshTable& table, int32_t nRadius, MeshPoint& meshPoint);

// About the point's destination. E_INVALIDARG: that lies outside the picture.
HRESULT QueryEnableAddMeshPoint(const MeshTable& table, int32_t nRadius, const MeshPoint& meshPoint,
                                bool& bIsEnable);

}  // namespace pixora
