// What a photographer waits for while warping 24 megapixels: from the record to the finished preview.
#include "example.h"
#include "runtime/bench_support.h"
#include "warps_testing.h"

namespace pixora::host {
namespace {

// One engine, photo and editor serve a whole benchmark. Both warp tasks are pushed once, so a
// later stroke or mesh edit shows in the next Render without a new push.
struct Preview {
    Preview() {
        bench::UseWorkers(8);
        result.Allocate();
        PushLiquify(editor);
        PushMeshWarp(editor);
    }

    // Each point makes one stamp, and goes on from the one before.
    void Stroke(int32_t nPoints, int32_t nRadius) {
        WarpPoints points;
        // nSent keeps counting across calls, so a single stamp continues the long path. The factor
        // 0.9 keeps the laps apart: the curve closes only after ten of them, about 1257 points.
        for (int32_t i = 0; i < nPoints; ++i, ++nSent) {
            const double angle = nSent / 20.0;
            points.push_back({1, 3000 + int32_t(1500 * std::cos(angle)),
                              2000 + int32_t(1200 * std::sin(angle * 0.9)), nRadius, 20});
        }
        Check(SendPoints(editor, points));
    }
    void Render() { editor.RenderInto(result); }
    template <class Edit>
    void Measure(benchmark::State& state, Edit edit) {
        // Rendered outside the timed loop, so the strokes already sent do not count towards the
        // first edit.
        Render();
        const Picture before = result;
        bench::Measure(state, int64_t{small.width} * small.height, [&] {
            edit();
            Render();
        });
        if (result.pixels == before.pixels) state.SkipWithError("nothing moves");
    }

    // Order matters: the photo is built from the engine and the full picture, and the editor from
    // the photo.
    const Picture full = LoadSample(kLandscape, 6000), small = LoadSample(kLandscape, 1936);
    Picture result{.width = small.width, .height = small.height};
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    Photo photo{*engine, 1, full};
    Editor editor{photo, 1, small};
    int32_t nSent = 0;
};

void Point(benchmark::State& state) {
    Preview preview;
    // Runs with 1 and with 20,000 earlier points show whether the cost of a stamp grows with the
    // history.
    preview.Stroke(static_cast<int32_t>(state.range(0)), 200);
    preview.Measure(state, [&] { preview.Stroke(1, 400); });
}
BENCHMARK(Point)
    ->Name("Liquify/point")
    ->Arg(1)
    ->Arg(20'000)
    ->Iterations(100)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void Drag(benchmark::State& state) {
    Preview preview;
    preview.Stroke(1000, 200);
    int32_t round = 0;
    const int32_t y = (preview.full.height + 1) / 2;
    preview.Measure(state, [&] {
        // Each round aims one column further right, so the mesh changes every time.
        Check(EditMesh(preview.editor, MESH_GRID_MOVE, {{3000, y, 3100 + round++, y - 100}}, 1, 9));
    });
}
BENCHMARK(Drag)->Name("Mesh/drag")->Iterations(50)->UseManualTime()->Unit(benchmark::kMillisecond);

// A diagonal neighbour stands in the way, so the query walks back from the corner of the point's room.
void Query(benchmark::State& state) {
    Preview preview;
    const auto row = [&](int32_t index) { return (2 * index * preview.full.height + 3) / 6; };
    Check(EditMesh(preview.editor, MESH_GRID_MOVE, {{4000, row(2), 2400, row(1) + 300}}, 1, 4));
    MeshPoint point;
    for (auto _ : state) {
        // The query overwrites the destination with its answer, so the request is set anew each
        // time.
        point = {2000, row(1), 5000, row(3)};
        Check(preview.engine->Mesh_QueryValidMeshPoint(1, 1, 10, &point));
    }
    if (point.nDstX <= 2000 || point.nDstX >= 2600) state.SkipWithError("it may fold");
}
BENCHMARK(Query)->Name("Mesh/query")->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace pixora::host
