// Pixels are gathered into cells, of one pixel for a small radius. A cell holds their weighted mean colour
// and, in place of alpha, their mean weight.
#include "bokeh.h"

#include <immintrin.h>

#include <algorithm>
#include <vector>

#include "pixel/pixel_buffer.h"
#include "pixel/pixel_words.h"
#include "platform/vectors.h"
#include "runtime/check.h"

namespace pixora {
namespace {

// A weight of 1. The largest shape, full of white cells that weigh 16, still has sums of 31 bits.
constexpr int32_t kWeightBits = 11;
constexpr float kUnitWeight = 1 << kWeightBits;

constexpr int32_t kMostRadius = BokehSize::kMostCells;

// Cells are counted from the picture's corner, so the first ones may begin before the buffer.
struct Grid {
    int32_t cell;
    int32_t left, top;  // pixels of the first cells that the buffer lacks
    float lights;       // what white weighs more than black
};

// Cells side by side, as many to each side of the middle.
struct Span {
    int32_t row;  // 0 is the middle one
    int32_t half;
    uint32_t weight;
};

struct Shape {
    int32_t rows = 0;   // above and below the middle one
    int32_t reach = 0;  // cells to each side
    std::vector<Span> spans;

    // The mean of `count` shapes whose radii lie around this one. More than one make the rim of a small disc
    // round.
    Shape(double radius, BokehShape shape, int32_t count) {
        for (int32_t i = 0; i < count; ++i) Add(std::max(radius + (i + 0.5) / count - 0.5, 0.0), shape);
    }

private:
    void Add(double radius, BokehShape shape) {
        constexpr double kRounding = 1e-9, kRoot3 = std::numbers::sqrt3;
        const bool bHexagon = shape == BOKEH_HEXAGON;
        const auto last = static_cast<int32_t>(bHexagon ? radius * kRoot3 / 2 : radius);
        rows = std::max(rows, last);
        for (int32_t y = -last; y <= last; ++y) {
            const double width =
                bHexagon ? radius - std::abs(y) / kRoot3 : std::sqrt(radius * radius - y * y);
            const auto half = static_cast<int32_t>(width + kRounding);
            reach = std::max(reach, half);
            const auto same = std::ranges::find_if(
                spans, [&](const Span& span) { return span.row == y && span.half == half; });
            if (same == spans.end()) {
                spans.push_back({y, half, 1});
            } else {
                ++same->weight;
            }
        }
    }
};

// Cells that are enlarged spread light as far as a shape of radius 1 does; a large one hides that.
Shape SmallShape(double radius, BokehShape shape, int32_t cell) {
    constexpr int32_t kSmooth = 4;
    return {cell == 1 ? radius : std::sqrt(radius * radius - 1), shape, kSmooth};
}

struct ShapeMeans {
    Shape shape;
    Plane<uint16_t> means;
};

// The two cells between whose centres a pixel lies.
struct Neighbours {
    int32_t first, second;
    float way;
};

std::vector<Neighbours> FindNeighbours(int32_t pixels, int32_t lacking, int32_t cell, int32_t cells) {
    std::vector<Neighbours> all(pixels);
    for (int32_t i = 0; i < pixels; ++i) {
        const int32_t halves = 2 * (lacking + i) + 1 + cell;  // from the centre of the cell before the first
        const int32_t second = halves / (2 * cell);
        all[i] = {std::max(second - 1, 0), std::min(second, cells - 1), halves % (2 * cell) / (2.0f * cell)};
    }
    return all;
}

struct Enlargement {
    std::vector<Neighbours> columns, rows;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel_lanes.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "bokeh.inl"
#include "runtime/instruction_sets.inl"

namespace pixora::companions {

HRESULT BlurToBokeh(std::span<const Plane<uint16_t>> buffers, int32_t x, int32_t y, const BokehSize& size,
                    BokehProcessMode mode, BokehShape shape) {
    const Plane<uint16_t>& pixels = buffers[0];
    const int32_t cell = size.cell;
    const Grid grid{cell, x % cell, y % cell, mode == BOKEH_PLAIN ? 0.0f : 15.0f};
    const int32_t columns = (grid.left + pixels.width + cell - 1) / cell;
    const int32_t rows = (grid.top + pixels.height + cell - 1) / cell;
    OwnedPixelBuffer cells;
    CHECK_HR(CreateScratchBuffer(columns, rows, 4, cells));
    CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(GatherCells)>::Run(pixels, cells.View(), grid,
                                                                           {.source = cells.Rect()}));

    std::vector<OwnedPixelBuffer> means(cell == 1 ? 0 : buffers.size());
    std::vector<ShapeMeans> shapes;
    for (size_t i = 0; i < buffers.size(); ++i) {
        if (cell > 1) CHECK_HR(CreateScratchBuffer(columns, rows, 4, means[i]));
        const double radius = size.radius / (cell << i);
        shapes.push_back({i == 0 ? Shape(radius, shape, 1) : SmallShape(radius, shape, cell),
                          cell == 1 ? buffers[i] : means[i].View()});
    }
    CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(MeansOfShapes)>::Run(
        cells.View(), shapes[0].means, shapes, {.parts = RegionWorkerCount()}));
    if (cell == 1) return S_OK;

    const Enlargement enlargement{FindNeighbours(pixels.width, grid.left, cell, columns),
                                  FindNeighbours(pixels.height, grid.top, cell, rows)};
    for (size_t i = 0; i < buffers.size(); ++i) {
        CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(Enlarge)>::Run(
            means[i].View(), buffers[i], enlargement, {.source = buffers[i].Rect()}));
    }
    return S_OK;
}

}  // namespace pixora::companions
