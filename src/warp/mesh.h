#pragma once

#include <vector>

#include "pixora/masks.h"
#include "tasks/setting.h"
#include "warp/warp_vector.h"

namespace pixora {

// A grid of points that pull the picture with them.
struct CMeshWarpSetting final : Setting<CMeshWarpSetting, CBaseWarpSetting, nullptr, TASK_MESH_WARP> {
    static auto Parameters(auto& r) { return std::tie(r.nWarpMaskID); }

    bool IsNoEffect() const override { return nWarpMaskID < 0; }
};

// The bits of a MeshMode that tell the kind of mesh.
enum MeshType : int32_t { MESH_TYPE_GRID = 1, MESH_TYPE_FREE = 2 };

// Control points in the host's coordinates, row after row. Their sources form a sorted lattice from border to
// border of the picture; their destinations lie anywhere in it.
struct MeshTable {
    MeshType eMeshType = MESH_TYPE_GRID;
    int32_t nRows = 0;
    int32_t nColumns = 0;
    std::vector<MeshPoint> points;
    bool bPointMoved = false;  // until then the mesh has no effect

    MeshPoint& At(int32_t row, int32_t column) {
        return points[static_cast<size_t>(row) * nColumns + column];
    }
    const MeshPoint& At(int32_t row, int32_t column) const {
        return points[static_cast<size_t>(row) * nColumns + column];
    }
    int32_t Width() const { return points.back().nSrcX + 1; }
    int32_t Height() const { return points.back().nSrcY + 1; }

    friend bool operator==(const MeshTable&, const MeshTable&) = default;
};

// A Catmull-Rom curve through two or more points, at whole positions. It takes at most one new segment for
// each position, which keeps it defined for points in any order.
class MeshCurve {
public:
    struct Point {
        int32_t x, y;
    };
    MeshCurve(std::vector<Point> points, double highest);

    // Through the destinations: x for each y, and y for each x, within a side of `size`.
    static MeshCurve OfColumn(const MeshTable& table, int32_t column, int32_t size);
    static MeshCurve OfRow(const MeshTable& table, int32_t row, int32_t size);

    // From 0 to the highest value; 0 before the first point and level behind the last.
    double At(int32_t x) const;

private:
    std::vector<Point> m_points;
    std::vector<int32_t> m_starts;  // where each point is passed
    double m_highest;
};

// Writes the field of a mesh on top of an earlier one, which is no field if it has no cells. fScale: pixels
// of the host's coordinates for each cell.
HRESULT GenerateMeshField(const MeshTable& table, float fScale, const ConstWarpVectorData& earlier,
                          const WarpVectorData& field);

}  // namespace pixora
