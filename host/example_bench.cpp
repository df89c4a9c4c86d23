// Each example on a photo of 24 megapixels with the caches off, and on its preview with them on, while the
// user drags its sliders.
#include <cmath>
#include <memory>
#include <string_view>

#include "example.h"
#include "platform/clock.h"
#include "runtime/bench_support.h"
#include "runtime/performance_center.h"

namespace pixora::host {
namespace {

constexpr double kPhotoPixels = 24e6, kPreviewPixels = 2.5e6;

struct Pictures {
    explicit Pictures(const Sample& sample) : name(sample.name) {
        const Picture small = LoadSample(sample, 1000);
        // The small copy gives the proportions. At 1000 x 667 the factor is the root of 24e6 /
        // 667000, about 5.998, so the longer side becomes 5998 pixels.
        photo = LoadSample(sample, int(1000 * std::sqrt(kPhotoPixels / small.width / small.height)));
        AddGrain(photo);
        const double ratio = std::sqrt(kPreviewPixels / kPhotoPixels);
        preview = Resized(photo, int(photo.width * ratio), int(photo.height * ratio));
    }

    std::string name;
    Picture photo;
    Picture preview;
};

// Those of the last benchmark often serve the next.
const Pictures& PicturesOf(const Sample& sample) {
    // Holds one sample at a time, so the reference that PicturesOf returns is good only until it
    // is called for another sample.
    static std::unique_ptr<Pictures> last;
    if (!last || last->name != sample.name) last = std::make_unique<Pictures>(sample);
    return *last;
}

// Of the last render: with masks and tables, without reading the source and writing the output. Steps behind
// the blocks, such as the crop, leave no record.
double TaskSeconds(const Editor& editor) {
    std::vector<PerformanceRecord> records;
    g_PerformanceCenter.GetRecords(editor.ImageID(), editor.BufferID(), records);
    double seconds = 0;
    for (const PerformanceRecord& record : records) {
        const bool isTask =
            record.nCategory == PERFORMANCE_TASK_5 && !std::string_view(record.name).ends_with("Total");
        if (isTask || record.nCategory == PERFORMANCE_EFFECT_DATA) seconds += record.dSeconds;
    }
    return seconds;
}

// Times one example on the photo or its preview, on the processor or the device. The try around
// the whole body turns an exception into a skipped benchmark, so the remaining ones still run.
void Measure(benchmark::State& state, const Example& example, bool isPreview, bool onDevice,
             int32_t version) try {
    const Pictures& pictures = PicturesOf(example.sample);
    const Picture& buffer = isPreview ? pictures.preview : pictures.photo;
    const double pixels = double(buffer.width) * buffer.height;
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    SetProperty(*engine, PROPERTY_ALL_CACHES, isPreview);
    SetProperty(*engine, PROPERTY_PERFORMANCE, 1);
    if (onDevice) UseDevice(*engine, 0);
    // The time of a plain copy, brought to the size of this buffer. The counters are multiples of
    // it, which makes photo and preview comparable.
    const double copy = bench::CopySeconds() * pixels / kPhotoPixels;
    // Taken once pictures and engine exist, so that the peak below counts only what comes on top
    // of them.
    const size_t pagesBefore = platform::PagesInUse();

    Photo photo(*engine, 1, pictures.photo);
    Editor editor(photo, 1, buffer);
    const Answers answers = editor.Apply(example.tool, {version});
    const Picture first = editor.Render();
    // Output equal to input means that the tool changed no pixel. If it gave no answers either,
    // there is nothing to measure.
    const bool onlyAnswers = first.pixels == buffer.pixels;  // then the tool itself is what takes the time
    if (onlyAnswers && answers.empty()) return state.SkipWithError("the example does nothing");

    Picture result = first;
    platform::ResetPeakPages();
    double best = 1e9, bestOfTasks = 1e9;
    int32_t round = 0;
    for (auto _ : state) {
        double start = platform::Seconds();
        // The amount goes round through 0.95, 0.90, 0.85 and 0.80. It differs from the one before
        // in every round, so a cached result of the last round cannot pass for a render.
        editor.Drag({.version = version, .amount = 0.95 - 0.05 * (round++ % 4)});
        if (!onlyAnswers) {
            const ROI frame = editor.Frame();
            result.width = frame.width;
            result.height = frame.height;
            result.Allocate();
            // Starts the clock again, leaving the drag and the allocation out of the time. For a
            // tool that only answers, the first start stands and the drag is what is timed.
            start = platform::Seconds();
            editor.RenderInto(result);
        }
        const double seconds = platform::Seconds() - start;
        state.SetIterationTime(seconds);
        best = std::min(best, seconds);
        bestOfTasks = std::min(bestOfTasks, TaskSeconds(editor));
    }
    const size_t peak = platform::PeakPages() - pagesBefore;

    // Back at the default amount, answers and pixels must equal the first ones exactly; otherwise
    // something of the drags has stayed behind and the times are not reported.
    if (editor.Drag({version}) != answers || editor.Render().pixels != first.pixels)
        return state.SkipWithError("the first picture does not come back");
    state.counters["copies"] = best / copy;
    // Without any records the sum is 0, and the counter is left out rather than shown as free of
    // cost.
    if (bestOfTasks > 0) state.counters["task_copies"] = bestOfTasks / copy;
    state.counters["peak bytes a pixel"] = double(peak) / pixels;
} catch (const std::exception& error) {
    state.SkipWithError(error.what());
}

}  // namespace
}  // namespace pixora::host

// Only here are the rows of all files known.
int main(int argc, char** argv) {
    using namespace pixora::host;
    // Runs in main because the rows come from static objects of other files, which are constructed
    // before it.
    for (const Example& example : AllExamples()) {
        const auto add = [&](const std::string& name, bool isPreview, bool onDevice,
                             int32_t version = Use().version) {
            benchmark::RegisterBenchmark(name.c_str(), Measure, example, isPreview, onDevice, version)
                ->UseManualTime()
                ->Iterations(isPreview ? 20 : 4)
                ->Unit(benchmark::kMillisecond);
        };
        add("Example/" + example.name, false, false);
        add("Example/" + example.name + "/preview", true, false);
        // An example that names no kernels gets no benchmark on the device.
        if (example.kernels.empty()) continue;
        add("OpenCL/Example/" + example.name, false, true);
        // Leaves out the first and the last look: of three only the middle one is added. The sum
        // on the left matters, since size() - 1 would wrap around for an empty list.
        for (size_t i = 1; i + 1 < example.looks.size(); ++i) {  // the oldest look has no twin of its own
            add("OpenCL/Example/" + example.name + "/version:" + std::to_string(example.looks[i]), false,
                true, example.looks[i]);
        }
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
