// On 24 megapixels, whose field has 1500 x 1000 cells.
#include <cmath>

#include "pixel/interpolate.h"
#include "pixel/pixel_testing.h"
#include "runtime/bench_support.h"
#include "warp/mesh_editing.h"
#include "warp/warp_apply.h"
#include "warp/warp_testing.h"

namespace pixora::testing {
namespace {

// A field of 1500 x 1000 cells for a picture of 6000 x 4000 gives about 4 pixels to a cell on each
// side.
constexpr int32_t kColumns = 1500, kRows = 1000;

// Moves the pixels in a rectangle of cells, by up to 160.
void Apply(benchmark::State& state, MVRECT moved) {
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    // Cells outside the rectangle keep the zero move they are created with, so both runs hand over
    // a field of the same size.
    std::vector<WarpCell> cells(kColumns * kRows);
    const WarpVectorData field{cells.data(), kColumns, kRows, kColumns};
    for (int32_t y = moved.top; y < moved.bottom; ++y) {
        for (int32_t x = moved.left; x < moved.right; ++x) {
            // The vectors count in cells, not pixels: 40 cells of 4 pixels make the 160.
            field.At(x, y)->v = WarpVector{KeptInside(40 * std::sin(y / 150.0f), x, kColumns),
                                           KeptInside(40 * std::cos(x / 200.0f), y, kRows)};
        }
    }
    const bench::Picture source, destination;
    const PixelBuffer in = BufferOf(source.View()), out = BufferOf(destination.View());
    bench::Measure(state, 24'000'000,
                   [&] { CWarpingHandler().ApplyWarp({in, 0, 0, 6000, 4000}, out, field, in.Rect()); });

    // Checks one pixel near the middle by a second way. The first and last cells lie on the first
    // and last pixels, hence 1499 / 5999: pixel 3000 falls on cell 749.6 and row 2000 on cell row
    // 499.6, which both rectangles contain. Dividing by the same ratios turns the move back into
    // pixels.
    const double rx = 1499 / 5999.0, ry = 999 / 3999.0;
    const WarpVector v = SampleField(field, 3000 * rx, 2000 * ry);
    uint16_t pixel[3] = {};
    InterpolatePixel(in.pBuffer, 6000, 4000, in.nStride, 3000 + v[0] / rx, 2000 + v[1] / ry, pixel, 0.5f);
    if (std::abs(pixel[1] - out.At(3000, 2000)[1]) > 2) state.SkipWithError("wrong pixels");
}
BENCHMARK_CAPTURE(Apply, all, {0, 0, kColumns, kRows})
    ->Name("Warp/apply")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
// 300 x 100 cells, which is 2 percent of the field.
BENCHMARK_CAPTURE(Apply, stroke, {600, 450, 900, 550})
    ->Name("Warp/sparse")
    ->Arg(1)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// From nothing, in memory that is there.
void MeasureField(benchmark::State& state, const std::function<SelectedWarp()>& makeEntry) {
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    const SourceInfo source = FieldOfSize(kColumns, kRows, 4);
    WarpField field;
    CWarpInfoData info;
    HRESULT hr = S_OK;
    // The entry is made inside the measured call. A mesh gets a new revision that way; with the
    // old one Update would find it applied already and do nothing.
    bench::Measure(state, 24'000'000, [&] { hr = field.Update({makeEntry()}, source, info); });
    if (hr != S_OK || info.warpVectorData.At(740, 490)->v[0] == 0) state.SkipWithError("nothing moves");
}

MeshTable BentGrid() {
    MeshTable table = RegularMesh(MESH_TYPE_GRID, 9, 9, 6000, 4000);
    table.At(4, 4).nDstX += 200;
    table.At(4, 4).nDstY -= 100;
    // The point is moved directly in the table, so the flag that HasEffect() reads is set by hand.
    table.bPointMoved = true;
    return table;
}

void Rebuild(benchmark::State& state) {
    MeasureField(state, [] { return PushedRows(1000, 200); });
}
BENCHMARK(Rebuild)->Name("Liquify/rebuild")->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

void MeshField(benchmark::State& state) {
    MeasureField(
        state, [] { return SelectedWarp{{.mesh = std::make_shared<CMeshData>(CMeshData{0, BentGrid()})}}; });
}
BENCHMARK(MeshField)->Name("Mesh/field")->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::testing
