/*
 * Turns a mesh whose points the host has moved into a warp field. GenerateMeshField scales the
 * table to cells and lays curves through the target points of its columns and rows. BandBelow
 * works out, for each pair of neighbouring rows, which cells lie between them and how these map
 * back to the source. BendRows then fills the field from the curves, the bands and the earlier
 * field.
 */
#include "warp/mesh.h"

#include <algorithm>

#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/guarded.h"
#include "runtime/round.h"
#include "strategies/curve_math.h"

namespace pixora {
namespace {

// The cells between two neighbouring curves, along one row or column. They are spread evenly over the
// distance between the curves' sources.
struct Crossing {
    int32_t first, last;
    float start, slope;

    // Curves at 10 and 20 with sources 10 and 40 give a slope of 3, so cell 15 reads from 5 * 3 +
    // 10 = 25. Curves that meet get a slope of 0 instead of a division by 0.
    static Crossing Between(double from, double to, int32_t sourceFrom, int32_t sourceTo) {
        const auto slope = static_cast<float>(from == to ? 0 : (sourceTo - sourceFrom) / (to - from));
        // The cells are rounded but start is not, so the source position keeps the fraction of the
        // curve.
        return {static_cast<int32_t>(from + 0.5), static_cast<int32_t>(to + 0.5), static_cast<float>(from),
                slope};
    }
    [[gnu::always_inline]] float SourceOf(int32_t cell, float sourceFrom) const {
        return (static_cast<float>(cell) - start) * slope + sourceFrom;
    }
};

// What lies between two row curves.
struct RowBand {
    std::vector<Crossing> crossings;  // for each column
    float source = 0;
    // These values lose against the first column in BandBelow's min and max.
    int32_t top = INT32_MAX, bottom = 0;  // the first and last row of any
};

struct MeshLines {
    std::vector<MeshCurve> columns;
    std::vector<int32_t> sourceX;
    std::vector<RowBand> bands;
    float* pRows = nullptr;  // two for each part
};

// The picture's last row and column become those of the field, however the scale rounds.
MeshTable InCells(MeshTable table, float fScale, int32_t width, int32_t height) {
    const auto scaled = [fScale](int32_t value, int32_t hostSize, int32_t size) {
        // In a picture one pixel wide, 0 is also the last column; the test for value > 0 leaves it
        // at 0.
        if (value > 0 && value == hostSize - 1) return size - 1;
        return std::min(Round(static_cast<float>(value) / fScale), size - 1);
    };
    // Read before the loop, so that overwriting the points cannot change them.
    const int32_t hostWidth = table.Width(), hostHeight = table.Height();
    for (MeshPoint& p : table.points) {
        p = {scaled(p.nSrcX, hostWidth, width), scaled(p.nSrcY, hostHeight, height),
             scaled(p.nDstX, hostWidth, width), scaled(p.nDstY, hostHeight, height)};
    }
    return table;
}

RowBand BandBelow(const MeshTable& table, int32_t row, int32_t width, int32_t height) {
    const MeshCurve upper = MeshCurve::OfRow(table, row, height),
                    lower = MeshCurve::OfRow(table, row + 1, height);
    // The first column speaks for the whole row: a source row is taken to be straight, at one
    // height.
    const int32_t from = table.At(row, 0).nSrcY, to = table.At(row + 1, 0).nSrcY;
    RowBand band{std::vector<Crossing>(width), static_cast<float>(from)};
    for (int32_t x = 0; x < width; ++x) {
        const Crossing& crossing = band.crossings[x] = Crossing::Between(upper.At(x), lower.At(x), from, to);
        band.top = std::min(band.top, crossing.first);
        band.bottom = std::max(band.bottom, crossing.last);
    }
    return band;
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "warp/mesh.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

// Makes the starts strictly ascending and not negative, even where points coincide or run
// backwards: x values of 0, 5, 5, 3 give starts of 0, 5, 6, 7. The binary search in At relies on
// that order.
MeshCurve::MeshCurve(std::vector<Point> points, double highest)
    : m_points(std::move(points)), m_highest(highest) {
    m_starts.reserve(m_points.size());
    for (const Point& point : m_points) {
        m_starts.push_back(std::max(point.x, m_starts.empty() ? 0 : m_starts.back() + 1));
    }
}

// The coordinates are swapped, as a column's curve gives x for each row. OfRow gives y for each
// column.
MeshCurve MeshCurve::OfColumn(const MeshTable& table, int32_t column, int32_t size) {
    std::vector<Point> points(table.nRows);
    for (int32_t r = 0; r < table.nRows; ++r)
        points[r] = {table.At(r, column).nDstY, table.At(r, column).nDstX};
    return {std::move(points), size - 1.0};
}

MeshCurve MeshCurve::OfRow(const MeshTable& table, int32_t row, int32_t size) {
    std::vector<Point> points(table.nColumns);
    for (int32_t c = 0; c < table.nColumns; ++c) points[c] = {table.At(row, c).nDstX, table.At(row, c).nDstY};
    return {std::move(points), size - 1.0};
}

// Answers 0 before the first start and the last point's clamped value after the last start;
// between them it follows a spline through the points.
double MeshCurve::At(int32_t x) const {
    if (x < m_starts.front()) return 0;
    if (x > m_starts.back()) return std::clamp<double>(m_points.back().y, 0, m_highest);

    // The last point starts no segment: there the one before it ends.
    const ptrdiff_t last = std::ssize(m_points) - 1;
    // With starts of 0, 10 and 20, x = 10 falls into segment 1, and so does x = 20 because the
    // search leaves out the last start.
    const ptrdiff_t segment =
        std::upper_bound(m_starts.begin(), m_starts.end() - 1, x) - m_starts.begin() - 1;
    double X[4], Y[4];
    for (ptrdiff_t i = 0; i < 4; ++i) {
        // At either end the outermost point stands in for the missing neighbour: segment 0 takes
        // points 0, 0, 1 and 2.
        const Point& point = m_points[std::clamp<ptrdiff_t>(segment - 1 + i, 0, last)];
        X[i] = point.x;
        Y[i] = point.y;
    }
    // The spline can swing past its points, so the result is held within the field.
    return std::clamp(CardinalSplineSegment(X, Y, 0.0, x), 0.0, m_highest);
}

HRESULT GenerateMeshField(const MeshTable& table, float fScale, const ConstWarpVectorData& earlier,
                          const WarpVectorData& field) {
    const MeshTable scaledTable = InCells(table, fScale, field.width, field.height);
    MeshLines mesh;
    for (int32_t c = 0; c < table.nColumns; ++c) {
        mesh.columns.push_back(MeshCurve::OfColumn(scaledTable, c, field.width));
        // As with the rows, one point speaks for the whole source column, here that of the first
        // row.
        mesh.sourceX.push_back(scaledTable.At(0, c).nSrcX);
    }
    // Sized before the parts run, so that each one writes only its own element and the vector
    // never moves under them.
    mesh.bands.resize(table.nRows - 1);
    CHECK_HR(RunParts(table.nRows - 1, [&](int32_t row) {
        return Guarded([&] {
            mesh.bands[row] = BandBelow(scaledTable, row, field.width, field.height);
            return S_OK;
        });
    }));

    const int32_t parts = RegionPartCount();
    // Two rows of floats for each part: 3 parts at a width of 100 take 2400 bytes. The same number
    // of parts must go to the kernel, or its parts would not fit the scratch. Leading with sizeof
    // makes the product a size_t, not an int.
    const auto rows = platform::Pages::Scratch(sizeof(float) * 2 * field.width * parts);
    CHECK_ALLOC(rows);
    mesh.pRows = rows.Data<float>();
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(BendRows)>::Run(
        earlier, field, mesh, {.source = field.Rect(), .parts = parts});
}

}  // namespace pixora
