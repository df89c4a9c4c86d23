// The selection is an ellipse over half the picture.
#include <numbers>

#include "example.h"
#include "runtime/bench_support.h"
#include "selection/selection_line.h"
#include "selection_tools.h"

namespace pixora::host {
namespace {

// Each benchmark builds a Scene, which holds an engine, its selection tool, an elliptical mask and
// an empty output of the same size. Measure runs the work once and checks the mask it leaves
// before handing the work on to be timed. Setup that should not count, such as loading a photo or
// a Begin, is therefore done before Measure is called. The registrations at the end bind names and
// arguments to these functions.
struct Scene {
    explicit Scene(int32_t longerSide = 6000)
        : width(longerSide), height(longerSide * 2 / 3), ellipse(width, height), output(width, height) {
        void* object = nullptr;
        Check(engine->QueryInterface(IID_ISelectionTool, &object));
        tool.reset(static_cast<ISelectionTool*>(object));
        bench::UseWorkers(8);
        FillEllipse();
    }

    // The steps of pi / 500 go round once. With half axes of 0.4 the ellipse covers pi * 0.4 * 0.4
    // = 0.503 of the mask, hence the share of 0.5 in the callers.
    void FillEllipse() {
        Check(tool->BasicLasso_Begin(ellipse.Buffer()));
        for (int32_t i = 0; i < 1000; ++i) {
            const double angle = i * std::numbers::pi / 500;
            Check(tool->BasicLasso_AddPoint(std::lround(width * (0.5 + 0.4 * std::cos(angle))),
                                            std::lround(height * (0.5 + 0.4 * std::sin(angle)))));
        }
        Check(tool->BasicLasso_DrawMask(&ellipse.result));
    }

    Canvas Photo() const {
        Picture picture = Resized(LoadSample(kStill, 600), width, height);
        // Grain goes on after the enlargement, so it keeps the size of single pixels; added
        // before, it would be stretched with the picture.
        AddGrain(picture);
        return Canvas(Describe(picture));
    }

    // Times the work, which must leave this share of the mask selected.
    template <class Work>
    void Measure(benchmark::State& state, const Canvas& mask, double share, Work work) const {
        // An untimed run first, since the mask may still be empty here.
        work();
        const double selected =
            std::ranges::count_if(mask.samples, [](uint8_t sample) { return sample >= 128; });
        // The tolerance is absolute: an expected 0.5 passes from 0.45 to 0.55.
        if (std::abs(selected / mask.samples.size() - share) > 0.05)
            return state.SkipWithError("a wrong mask");
        bench::Measure(state, int64_t{width} * height, work);
    }

    // Members are built in this order: the tool comes from the engine and is released before it,
    // and the canvases need width and height.
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    Reference<ISelectionTool> tool;
    const int32_t width, height;
    Canvas ellipse, output;
};

void Draw(benchmark::State& state, int32_t nFeather) {
    Scene s;
    const MVRECT rect{0, 0, s.width, s.height};
    const auto plane = [&](Canvas& mask) {
        return MaskPlane{mask.samples.data(), s.width, s.height, size_t(s.width)};
    };
    SelectionLineInfo line{.nFeather = nFeather};
    Check(EncodeMaskRuns(plane(s.ellipse), rect, line.runs));
    s.Measure(state, s.output, 0.52,
              [&] { Check(SelectionGetMask(line, rect, s.width, rect, plane(s.output))); });
}

void Encode(benchmark::State& state) {
    Scene s;
    uint32_t count = 0;
    s.Measure(state, s.ellipse, 0.5, [&] { Check(s.tool->GetSelectionPath(s.ellipse.Buffer(), &count)); });
    // The ellipse reaches from row 400 to row 3600, both included, and being convex it has one run
    // in each of these 3201 rows.
    if (count != 3201) state.SkipWithError("a wrong path");
}

void Boundary(benchmark::State& state) {
    Scene s;
    uint32_t box[4] = {};
    s.Measure(state, s.ellipse, 0.5, [&] { Check(s.tool->GetSelectionBoundary(s.ellipse.Buffer(), box)); });
    if (box[3] != 3201) state.SkipWithError("a wrong box");
}

void Turn(benchmark::State& state) {
    Scene s;
    const RotateCropMaskSetting turn{7, -220, 380, s.width, s.height};
    const BufferData* const mask = s.ellipse.Buffer();
    // The result goes to a canvas of its own; written in place, each round would turn the mask of
    // the round before.
    s.Measure(state, s.output, 0.5, [&] {
        Check(
            s.tool->CombineSelectionMasks(mask, mask, SELECTION_MASK_ROTATE_CROP, &turn, s.output.Buffer()));
    });
}

void Fill(benchmark::State& state) {
    Scene s;
    s.Measure(state, s.ellipse, 0.5, [&] { s.FillEllipse(); });
}

// The click takes the cup of the sample, about a tenth of the picture.
constexpr SelectionStroke kCup{940, 370, 20, false, 25};
// Within the tolerance of Measure this accepts 0.10 to 0.20.
constexpr double kCupShare = 0.15;

void MagicBegin(benchmark::State& state) {
    Scene s(1936);
    const Canvas photo = s.Photo();
    const auto begin = [&] { Check(s.tool->MagicSelection_Begin(photo.Buffer())); };
    begin();
    // Begin draws no mask, so a single stroke supplies the one that Measure checks.
    Check(s.tool->MagicSelection_Op10(&s.output.result, &kCup, 0, 1));
    s.Measure(state, s.output, kCupShare, begin);
}

void MagicStroke(benchmark::State& state) {
    Scene s(1936);
    // The photo is a temporary that ends with this statement, so Begin has to take from it
    // whatever the strokes need.
    Check(s.tool->MagicSelection_Begin(s.Photo().Buffer()));
    s.Measure(state, s.output, kCupShare,
              [&] { Check(s.tool->MagicSelection_Op10(&s.output.result, &kCup, 0, 1)); });
}

void Way(benchmark::State& state) {
    Scene s;
    Check(s.tool->MagneticLasso_Begin(s.Photo().Buffer()));
    Check(s.tool->MagneticLasso_Op6(3000, 2000));
    // 281 is the 200 pixels between both points, 40 more on either side, and one for the end.
    bench::Measure(state, 281 * 281, [&] { Check(s.tool->MagneticLasso_Op7(3200, 2200, 40, 1, 0, 0)); });
    int32_t count = 0;
    // A path of neighbouring pixels that crosses 200 columns has at least 201 points.
    if (s.tool->MagneticLasso_GetPathCount(&count) != S_OK || count <= 200) state.SkipWithError("no way");
}

void Matte(benchmark::State& state, int32_t longerSide, int32_t nRadius) {
    Scene s(longerSide);
    Check(s.tool->AlphaMatting_Begin(s.Photo().Buffer(), s.ellipse.Buffer(), s.output.Buffer(), nRadius));
    s.Measure(state, s.output, 0.5,
              [&] { Check(s.tool->AlphaMatting_Op18(s.ellipse.Buffer(), s.output.Buffer())); });
}

template <class... Arguments>
auto* Register(const char* name, Arguments... arguments) {
    // Process time counts the CPU time of the workers too. Manual time obliges the timed loop to
    // report the duration of each iteration itself.
    return benchmark::RegisterBenchmark(name, arguments...)
        ->MeasureProcessCPUTime()
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
}

// Nothing reads this list; initialising it registers the benchmarks at start-up.
[[maybe_unused]] const auto kBenchmarks = {
    Register("Selection/draw/plain", Draw, 0),
    Register("Selection/draw/feather", Draw, 100),
    Register("Selection/encode", Encode),
    Register("Selection/boundary", Boundary),
    Register("Selection/turn", Turn),
    Register("Lasso/fill", Fill),
    Register("Lasso/way", Way),
    Register("Magic/begin", MagicBegin),
    Register("Magic/stroke", MagicStroke),
    Register("Matte/preview", Matte, 1936, 10),
    Register("Matte/wide", Matte, 1936, 40),
    Register("Matte/full", Matte, 6000, 30),
};

}  // namespace
}  // namespace pixora::host
