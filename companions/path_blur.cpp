// Steps along a path add up, so n passes of three samples each give the mean of 3^n evenly spaced ones.
// Between the first and the last pass, colours are multiplied by their weights.
#include "path_blur.h"

#include <immintrin.h>

#include <vector>

#include "pixel/pixel_buffer.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/each_row.h"

namespace pixora {
namespace {

// From the pixel at (x, y) of the picture to its sample: (a x - b y + x0, b x + a y + y0).
struct Shift {
    double a, b, x0, y0;

    // Light that trails forward along the path is fetched from behind.
    Shift(const BlurPath& path, double share) {
        const double size = std::exp(-share * path.growth), angle = -share * path.turn;
        a = size * std::cos(angle) - 1;
        b = size * std::sin(angle);
        x0 = -(a * path.centreX - b * path.centreY) - share * path.moveX;
        y0 = -(b * path.centreX + a * path.centreY) - share * path.moveY;
    }
};

struct Pass {
    MVRECT rect;
    Shift before, middle, behind;
    bool bShifted;  // otherwise the middle sample is the pixel itself
    bool bLast;
};

using Rows = Plane<uint16_t* const>;

// With less in all samples together, their rounding would show as a tint.
constexpr float kLeastWeight = 256;

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel_lanes.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "path_blur.inl"
#include "runtime/instruction_sets.inl"

namespace pixora::companions {

using First = RegionKernel<Split::Rows, INSTRUCTION_SETS(AverageThree<true>)>;
using Later = RegionKernel<Split::Rows, INSTRUCTION_SETS(AverageThree<false>)>;

HRESULT BlurAlongPath(std::span<uint16_t* const> rows, const MVRECT& rect, const BlurPath& path) {
    const int32_t passes = path.Passes(), width = rect.Width(), height = rect.Height();
    if (passes == 0) return S_OK;
    OwnedPixelBuffer other;
    CHECK_HR(CreateScratchBuffer(width, height, 4, other));
    std::vector<uint16_t*> otherRows(height);
    for (int32_t y = 0; y < height; ++y) otherRows[y] = other.Row(y);

    Rows from{rows.data(), width, height, 1, 0}, to{otherRows.data(), width, height, 1, 0};
    double middle = path.direction / 2, step = 1;
    for (int32_t i = 0; i < passes; ++i, middle = 0) {
        step /= 3;
        const Pass pass{rect,        {path, middle - step}, {path, middle}, {path, middle + step},
                        middle != 0, i == passes - 1};
        CHECK_HR(i == 0 ? First::Run(from, to, pass) : Later::Run(from, to, pass));
        std::swap(from, to);
    }
    if (passes % 2 == 0) return S_OK;
    return ForEachRow(other.Rect(), [&](int32_t y) { std::copy_n(other.Row(y), 4 * width, rows[y]); });
}

}  // namespace pixora::companions
