// Pixels are gathered into cells, of one pixel for a small radius. A cell holds their weighted mean colour
// and, in place of alpha, their mean weight.
#include "bokeh.h"

#include <immintrin.h>

#include <array>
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

struct Shape {
    int32_t rows = 0;                                // above and below the middle one
    std::array<int32_t, kMostRadius + 1> half = {};  // cells to each side, by distance from that

    Shape(double radius, BokehShape shape) {
        constexpr double kRounding = 1e-9, kRoot3 = std::numbers::sqrt3;
        const bool bHexagon = shape == BOKEH_HEXAGON;
        rows = static_cast<int32_t>(bHexagon ? radius * kRoot3 / 2 : radius);
        for (int32_t y = 0; y <= rows; ++y) {
            const double width = bHexagon ? radius - y / kRoot3 : std::sqrt(radius * radius - y * y);
            half[y] = static_cast<int32_t>(width + kRounding);
        }
    }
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

HRESULT BlurToBokeh(Plane<uint16_t> pixels, int32_t x, int32_t y, const BokehSize& size,
                    BokehProcessMode mode, BokehShape shape) {
    if (size.radius < 1) return S_OK;
    const int32_t cell = size.cell;
    const Grid grid{cell, x % cell, y % cell, mode == BOKEH_PLAIN ? 0.0f : 15.0f};
    const int32_t columns = (grid.left + pixels.width + cell - 1) / cell;
    const int32_t rows = (grid.top + pixels.height + cell - 1) / cell;
    OwnedPixelBuffer cells, blurred;
    CHECK_HR(CreateScratchBuffer(columns, rows, 4, cells));
    CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(GatherCells)>::Run(pixels, cells.View(), grid,
                                                                           {.source = cells.Rect()}));

    const auto blurInto = [&](Plane<uint16_t> means) {
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(MeanOfShape)>::Run(
            cells.View(), means, Shape(size.radius / cell, shape), {.parts = RegionWorkerCount()});
    };
    if (cell == 1) return blurInto(pixels);
    CHECK_HR(CreateScratchBuffer(columns, rows, 4, blurred));
    CHECK_HR(blurInto(blurred.View()));
    const Enlargement enlargement{FindNeighbours(pixels.width, grid.left, cell, columns),
                                  FindNeighbours(pixels.height, grid.top, cell, rows)};
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(Enlarge)>::Run(blurred.View(), pixels, enlargement,
                                                                     {.source = pixels.Rect()});
}

}  // namespace pixora::companions
