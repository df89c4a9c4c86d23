/*
 * Edits the lattice of control points that bends a picture, and works out where a point may be
 * dragged or a new line opened. A point is recognised by its source, which binary searches over
 * the first column and the first row turn into a row and a column. ApplyMeshPoints hands each
 * point of a record to the edit that its mode selects, while the queries leave the table as it is.
 * Adding follows curves through the destinations and treats a row as a column of the mirrored
 * table.
 */
#include "warp/mesh_editing.h"

#include <algorithm>
#include <optional>

#include "runtime/check.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

// Columns and rows are treated alike: a mesh that is mirrored at its diagonal has the one for the other.
MeshPoint Mirrored(const MeshPoint& p) {
    return {p.nSrcY, p.nSrcX, p.nDstY, p.nDstX};
}

MeshTable Mirrored(const MeshTable& table) {
    MeshTable mirrored = table;
    // The counts change places before the loop because At multiplies by nColumns. With 2 rows and
    // 3 columns, the point at row 0, column 2 moves from index 2 to index 4.
    std::swap(mirrored.nRows, mirrored.nColumns);
    for (int32_t r = 0; r < table.nRows; ++r) {
        for (int32_t c = 0; c < table.nColumns; ++c) mirrored.At(c, r) = Mirrored(table.At(r, c));
    }
    return mirrored;
}

// The first of `count` lines whose source(index) is the wanted one; -1 for none.
template <class Source>
int32_t FindLine(int32_t count, int32_t wanted, Source source) {
    int32_t first = 0;
    // Halves the range, so the sources must ascend. For sources 0, 50, 99 and 50 wanted, end drops
    // to 1, then first rises to 1, which is the result.
    for (int32_t end = count; first < end;) {
        const int32_t middle = (first + end) / 2;
        if (source(middle) < wanted) {
            first = middle + 1;
        } else {
            end = middle;
        }
    }
    // If all sources are below the wanted one, first equals count, and source must not be called
    // with it.
    return first < count && source(first) == wanted ? first : -1;
}

// The lines through the source of a point.
struct Place {
    int32_t row, column;

    // The first column and the first row are enough, since all points of a line share that source
    // coordinate.
    Place(const MeshTable& table, const MeshPoint& point)
        : row(FindLine(table.nRows, point.nSrcY, [&](int32_t r) { return table.At(r, 0).nSrcY; })),
          column(FindLine(table.nColumns, point.nSrcX, [&](int32_t c) { return table.At(0, c).nSrcX; })) {}

    bool IsPoint() const { return row >= 0 && column >= 0; }
};

bool IsInner(int32_t line, int32_t count) {
    return line > 0 && line < count - 1;
}

// ---- Edits ----

HRESULT MoveMeshPoint(const MeshPoint& point, MeshTable& table) {
    const Place place(table, point);
    if (!place.IsPoint()) {
        DbgLog("[CMeshWarp] Could not find out the source point (%d, %d).", point.nSrcX, point.nSrcY);
        return E_INVALIDARG;
    }
    MeshPoint& stored = table.At(place.row, place.column);
    // A point equal to the stored one leaves bPointMoved alone, so a mesh that had no effect still
    // has none.
    if (stored == point) return S_OK;
    stored.nDstX = std::clamp(point.nDstX, 0, table.Width() - 1);
    stored.nDstY = std::clamp(point.nDstY, 0, table.Height() - 1);
    table.bPointMoved = true;
    return S_OK;
}

// Where a click lies between the columns, or between the rows.
struct Gap {
    int32_t nSource;       // what it shows of the unbent picture, or the line that it snaps to
    int32_t nNewLine = 0;  // the index of a line through it; 0: it gets none
    bool bOnALine = false;
};

Gap FindColumnGap(const MeshTable& table, int32_t nRadius, int32_t x, int32_t y) {
    double x0 = MeshCurve::OfColumn(table, 0, table.Width()).At(y);
    for (int32_t c = 1; c < table.nColumns; ++c) {
        const double x1 = MeshCurve::OfColumn(table, c, table.Width()).At(y);
        // The curve along a border misses it by a rounding error.
        constexpr double kSlack = 1e-6;
        // Pairs that touch or have crossed at this height are passed over, which also keeps the
        // divisor below above zero.
        if (x1 - x0 > kSlack && x0 - kSlack <= x && x <= x1 + kSlack) {
            const int32_t s0 = table.At(0, c - 1).nSrcX, s1 = table.At(0, c).nSrcX;
            // A click at 20 between curves at 0 and 80, with sources 0 and 50, shows source 13: 20
            // * 50 / 80 + 0.5. The radius is then measured in the source, and the left line wins
            // if both are near enough.
            const auto sx = SaturatingCast<int32_t>(s0 + 0.5 + (x - x0) * (s1 - s0) / (x1 - x0));
            if (sx - s0 <= nRadius) return {.nSource = s0, .bOnALine = true};
            if (s1 - sx <= nRadius) return {.nSource = s1, .bOnALine = true};
            return {sx, c};
        }
        x0 = x1;
    }
    return {x};
}

struct Cell {
    Gap column, row;
};

HRESULT FindCell(const MeshTable& table, int32_t nRadius, const MeshPoint& click, Cell& cell) {
    const int32_t x = click.nDstX, y = click.nDstY;
    if (x < 0 || y < 0 || x >= table.Width() || y >= table.Height()) return E_INVALIDARG;
    cell = {FindColumnGap(table, nRadius, x, y), FindColumnGap(Mirrored(table), nRadius, y, x)};
    return S_OK;
}

// The points of a new column, on the curves of the rows that are there. None if there is no such column.
std::vector<MeshPoint> NewColumn(const MeshTable& table, const Gap& gap) {
    std::vector<MeshPoint> points;
    for (int32_t r = 0; gap.nNewLine && r < table.nRows; ++r) {
        const MeshPoint &left = table.At(r, gap.nNewLine - 1), &right = table.At(r, gap.nNewLine);
        // With a radius of 0 or more the gap lies strictly between both sources, so the divisor is
        // above zero. Sources 0 and 50 and a gap at 20 give a share of 0.4, which puts x at 30
        // between destinations 10 and 60.
        const double share = static_cast<double>(gap.nSource - left.nSrcX) / (right.nSrcX - left.nSrcX);
        const auto x = static_cast<int32_t>(left.nDstX + 0.5 + share * (right.nDstX - left.nDstX));
        const auto y = static_cast<int32_t>(MeshCurve::OfRow(table, r, table.Height()).At(x) + 0.5);
        points.push_back({gap.nSource, left.nSrcY, x, y});
    }
    return points;
}

HRESULT AddMeshPoint(const MeshPoint& point, int32_t nRadius, MeshTable& table) {
    Cell cell;
    CHECK_HR(FindCell(table, nRadius, point, cell));
    const int32_t newColumn = cell.column.nNewLine, newRow = cell.row.nNewLine;
    if (!newColumn && !newRow) return E_INVALIDARG;

    const std::vector<MeshPoint> column = NewColumn(table, cell.column);
    std::vector<MeshPoint> row = NewColumn(Mirrored(table), cell.row);
    for (MeshPoint& added : row) added = Mirrored(added);
    // Where both lines are new, their crossing is in neither list. It gets the click itself as its
    // destination.
    if (newColumn && newRow) {
        row.insert(row.begin() + newColumn,
                   {cell.column.nSource, cell.row.nSource, point.nDstX, point.nDstY});
    }

    std::vector<MeshPoint> points;
    for (int32_t r = 0; r < table.nRows; ++r) {
        // If newRow is 0 the test holds for the first row, but row is then empty. A 2 by 2 mesh
        // that gains both lines gets 2 * 3 + 3 = 9 points.
        if (r == newRow) points.insert(points.end(), row.begin(), row.end());
        for (int32_t c = 0; c < table.nColumns; ++c) {
            if (newColumn && c == newColumn) points.push_back(column[r]);
            points.push_back(table.At(r, c));
        }
    }
    table.points = std::move(points);
    // The counts grow only now, because At reads the old points with the old nColumns.
    table.nColumns += newColumn > 0;
    table.nRows += newRow > 0;
    return S_OK;
}

void DeleteMeshPoint(const MeshPoint& point, MeshTable& table) {
    const Place place(table, point);
    // Border lines stay, so the lattice still spans the picture. The centre of a 3 by 3 mesh takes
    // its row and its column along and leaves the 4 corners.
    const bool bRow = IsInner(place.row, table.nRows), bColumn = IsInner(place.column, table.nColumns);
    std::vector<MeshPoint> points;
    for (int32_t r = 0; r < table.nRows; ++r) {
        for (int32_t c = 0; c < table.nColumns; ++c) {
            if (!(bRow && r == place.row) && !(bColumn && c == place.column))
                points.push_back(table.At(r, c));
        }
    }
    table.points = std::move(points);
    table.nRows -= bRow;
    table.nColumns -= bColumn;
}

// ---- Where a point may go ----

// What two neighbours leave between them, both ends included.
struct Room {
    int32_t first, last;

    static std::optional<Room> Between(int32_t before, int32_t behind, int32_t nRadius) {
        // The 64-bit product cannot overflow for a large radius. The test also ensures first <=
        // last, which clamp needs: neighbours at 10 and 30 with a radius of 10 leave just 20.
        if (behind - before < 2 * int64_t{nRadius}) return {};
        return Room{before + nRadius, behind - nRadius};
    }
    bool Holds(int64_t value) const { return first <= value && value <= last; }
    int32_t Nearest(int32_t value) const { return std::clamp(value, first, last); }
    int32_t Centre() const { return (first + last) / 2; }
};

// Where an inner point may go: between two curves that run from its upper neighbour to the lower one, and
// bulge towards those at its sides.
class MeshPointRegion {
public:
    MeshPointRegion(const MeshTable& table, const Place& place, Room across, Room down)
        : m_across(across),
          m_down(down),
          m_left(Boundary(table, place, -1)),
          m_right(Boundary(table, place, +1)) {}

    bool IsEmpty() const {
        for (int32_t y = m_down.first; y <= m_down.last; ++y) {
            if (const Room row = RowAt(y); row.first <= row.last) return false;
        }
        return true;
    }

    // Pulls a destination outside the region towards its centre, up to the first valid place, if there is
    // one.
    void Pull(int32_t& x, int32_t& y) const {
        if (Holds(x, y)) return;
        const int32_t cx = m_across.Centre(), cy = m_down.Centre();
        const int64_t dx = int64_t{x} - cx, dy = int64_t{y} - cy;
        // A y outside its range leads the walk, otherwise x does, and the other coordinate follows
        // on the line to the centre. Centre (50, 50), y up to 90 and a target of (70, 130) give a
        // first try at (60, 90).
        const bool bAlongY = !m_down.Holds(y);
        // k starts at the edge nearest to the target and shrinks by one pixel a round. The divisor
        // is not zero: a y outside the range differs from cy, and x equal to cx makes k start at
        // 0.
        for (int64_t k = bAlongY ? m_down.Nearest(y) - cy : m_across.Nearest(x) - cx; k != 0;
             k += k > 0 ? -1 : 1) {
            const float share = bAlongY ? static_cast<float>(k * dx) / static_cast<float>(dy)
                                        : static_cast<float>(k * dy) / static_cast<float>(dx);
            const auto other = static_cast<int64_t>(share + 0.5);
            const int64_t px = cx + (bAlongY ? other : k), py = cy + (bAlongY ? k : other);
            if (!Holds(px, py)) continue;
            x = static_cast<int32_t>(px);
            y = static_cast<int32_t>(py);
            return;
        }
    }

private:
    // From the corner of the rectangle.
    MeshCurve Boundary(const MeshTable& table, const Place& place, int32_t side) const {
        // Both indexes reach one line to each side, so place must be an inner point.
        const auto at = [&](int32_t down, int32_t across) {
            return table.At(place.row + down, place.column + across);
        };
        const int32_t edge = side < 0 ? m_across.first : m_across.last;
        const auto inside = [&](int32_t x) { return side < 0 ? std::max(x, edge) : std::min(x, edge); };
        // Upper neighbour, upper corner, side neighbour, lower corner, lower neighbour. The
        // curve's x is the picture's y here, so that a boundary gives one position for each row of
        // pixels.
        std::vector<MeshCurve::Point> points{
            {m_down.first, at(-1, 0).nDstX},
            {std::max(at(-1, side).nDstY, m_down.first), inside(at(-1, side).nDstX)},
            {at(0, side).nDstY, edge},
            {std::min(at(1, side).nDstY, m_down.last), inside(at(1, side).nDstX)},
            {m_down.last, at(1, 0).nDstX}};
        // Counts from the corner because a curve yields values from 0 to its highest, here the
        // width of the room.
        for (MeshCurve::Point& point : points) point = {point.x - m_down.first, point.y - m_across.first};
        return {std::move(points), static_cast<double>(m_across.last - m_across.first)};
    }

    Room RowAt(int32_t y) const {
        const double a = m_left.At(y - m_down.first), b = m_right.At(y - m_down.first);
        // The first whole position beyond the left curve. Curves at 2.9 and 5.1 give 3 and a count
        // of 2, the lesser of 3 and 2, so the row runs from 3 to 4. Curves that meet or cross
        // leave an empty room.
        const auto first = static_cast<int32_t>(a + 1);
        const int32_t count = std::min(static_cast<int32_t>(b) - first + 1, static_cast<int32_t>(b - a));
        return {m_across.first + first, m_across.first + first + count - 1};
    }

    bool Holds(int64_t x, int64_t y) const {
        return m_down.Holds(y) && RowAt(static_cast<int32_t>(y)).Holds(x);
    }

    // Members are initialised in the order of declaration, and Boundary reads both rooms, so these
    // must stay ahead of the curves.
    const Room m_across, m_down;
    const MeshCurve m_left, m_right;
};

}  // namespace

MeshTable RegularMesh(MeshType eMeshType, int32_t nRows, int32_t nColumns, int32_t nWidth, int32_t nHeight) {
    const auto line = [](int32_t index, int32_t count, int32_t size) {
        // Needs two lines or more, or the step divides by zero. A size of 100 with 3 lines gives
        // 0, 50 and 99, where the minimum brings the last one down from 100.
        const float step = static_cast<float>(size) / static_cast<float>(count - 1);
        return std::min(size - 1, static_cast<int32_t>(static_cast<float>(index) * step + 0.5));
    };
    MeshTable table{eMeshType, nRows, nColumns,
                    std::vector<MeshPoint>(static_cast<size_t>(nRows) * nColumns)};
    for (int32_t r = 0; r < nRows; ++r) {
        for (int32_t c = 0; c < nColumns; ++c) {
            const int32_t x = line(c, nColumns, nWidth), y = line(r, nRows, nHeight);
            table.At(r, c) = {x, y, x, y};
        }
    }
    return table;
}

bool ContinuesMesh(const MeshData& meshData, const MeshTable& table) {
    if (!(meshData.eMeshMode & table.eMeshType) || meshData.eMeshMode == MESH_GRID_RESET) return false;
    // A free mesh is not compared by its counts, since adding and deleting change them.
    return !(meshData.eMeshMode & MESH_TYPE_GRID) ||
           (meshData.nRows == table.nRows && meshData.nColumns == table.nColumns);
}

MeshTable FreshMesh(const MeshData& meshData, int32_t nWidth, int32_t nHeight) {
    return meshData.eMeshMode & MESH_TYPE_GRID
               ? RegularMesh(MESH_TYPE_GRID, meshData.nRows, meshData.nColumns, nWidth, nHeight)
               : RegularMesh(MESH_TYPE_FREE, 2, 2, nWidth, nHeight);
}

HRESULT ApplyMeshPoints(const MeshData& meshData, MeshTable& table) {
    const int32_t eMode = meshData.eMeshMode;
    // Points apply in order, each to the table that the previous one left. A reset reads no
    // points.
    for (int32_t i = 0; eMode != MESH_GRID_RESET && i < meshData.nPointCount; ++i) {
        if (!(eMode & MESH_TYPE_FREE) || eMode == MESH_FREE_MOVE) {
            CHECK_HR(MoveMeshPoint(meshData.pMeshPoints[i], table));
        } else if (eMode == MESH_FREE_ADD) {
            CHECK_HR(AddMeshPoint(meshData.pMeshPoints[i], meshData.nRadius, table));
        } else if (eMode == MESH_FREE_DELETE) {
            DeleteMeshPoint(meshData.pMeshPoints[i], table);
        }
    }
    return S_OK;
}

HRESULT QueryValidMeshPoint(const MeshTable& table, int32_t nRadius, MeshPoint& meshPoint) {
    const Place place(table, meshPoint);
    if (!place.IsPoint()) return E_INVALIDARG;
    const auto [r, c] = place;
    const bool bInnerColumn = IsInner(c, table.nColumns), bInnerRow = IsInner(r, table.nRows);

    // A point on a border stays on it.
    const auto across = bInnerColumn
                            ? Room::Between(table.At(r, c - 1).nDstX, table.At(r, c + 1).nDstX, nRadius)
                            : Room{meshPoint.nSrcX, meshPoint.nSrcX};
    const auto down = bInnerRow ? Room::Between(table.At(r - 1, c).nDstY, table.At(r + 1, c).nDstY, nRadius)
                                : Room{meshPoint.nSrcY, meshPoint.nSrcY};
    // Neighbours that leave no room, or a region without a valid pixel, give back the stored
    // point.
    if (!across || !down) {
        meshPoint = table.At(r, c);
    } else if (!bInnerColumn || !bInnerRow) {
        meshPoint.nDstX = across->Nearest(meshPoint.nDstX);
        meshPoint.nDstY = down->Nearest(meshPoint.nDstY);
    } else if (const MeshPointRegion region(table, place, *across, *down); region.IsEmpty()) {
        meshPoint = table.At(r, c);
    } else {
        region.Pull(meshPoint.nDstX, meshPoint.nDstY);
    }
    return S_OK;
}

HRESULT QueryEnableAddMeshPoint(const MeshTable& table, int32_t nRadius, const MeshPoint& meshPoint,
                                bool& bIsEnable) {
    Cell cell;
    CHECK_HR(FindCell(table, nRadius, meshPoint, cell));
    // One direction off the lines is enough, as AddMeshPoint can open a row or a column alone.
    bIsEnable = !cell.column.bOnALine || !cell.row.bOnALine;
    return S_OK;
}

}  // namespace pixora
