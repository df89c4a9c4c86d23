// The real edit on a photo, and on its preview while the user drags one slider after another or paints.
#include "real_edit.h"

#include <cstring>
#include <map>

#include "platform/clock.h"
#include "runtime/bench_support.h"
#include "runtime/performance_center.h"

namespace pixora::host {
namespace {

constexpr int32_t kWidth = 6000;         // 24 megapixels
constexpr int32_t kPreviewWidth = 1936;  // 2.5

const Picture& PhotoOf(int32_t width) {
    static Picture last;
    if (last.width != width) last = LoadSample(kFlawedLandscape, width);
    return last;
}

const Picture& Preview() {
    const Picture& photo = PhotoOf(kWidth);
    static const Picture preview = Resized(photo, kPreviewWidth, photo.height * kPreviewWidth / kWidth);
    return preview;
}

void RealEditWithoutNoise(Editor& e) {
    for (const EditStep& step : RealEditSteps()) {
        if (step.name != "noise") step.tool(e);
    }
}

class Session {
public:
    // A buffer that is smaller than the photo has the caches on.
    Session(const Picture& photo, const Picture& buffer, Editor::Tool tool = RealEdit)
        : m_photo(*m_engine, 1, photo), m_editor(m_photo, 1, buffer) {
        SetProperty(*m_engine, PROPERTY_ALL_CACHES, &buffer != &photo);
        for (const EditStep& step : RealEditSteps()) {
            m_editor.Apply(step.tool);
            for (int32_t i = 1; i <= m_editor.SlidersOfLastTool(); ++i)
                m_sliders.push_back(std::string(step.name) + ' ' + std::to_string(i));
        }
        m_editor.Clear();
        m_editor.Apply(tool);
        const double start = platform::Seconds();
        m_result = m_editor.Render();
        m_firstSeconds = platform::Seconds() - start;
    }

    // Each is named by its step and its place there: "sharpness 1".
    const std::vector<std::string>& Sliders() const { return m_sliders; }
    const Picture& Result() const { return m_result; }
    double FirstSeconds() const { return m_firstSeconds; }
    int64_t Pixels() const { return int64_t{m_editor.Pixels().nWidth} * m_editor.Pixels().nHeight; }

    void Move(const std::string& slider) {
        const auto index = static_cast<int32_t>(std::ranges::find(m_sliders, slider) - m_sliders.begin());
        m_editor.Drag({.amount = 0.9 - 0.3 * (m_round++ % 3), .onlySlider = index});
        Render();
    }

    // With the brush of the clouds, somewhere in the sky.
    void Dab() {
        const ToneMaskSetting& masks = m_editor.task.toneMaskSetting;
        const BrushMaskInfo mask{.nMaskID = masks.nMaskID[masks.nCount - 1]};
        ++m_round;
        const BrushPointInfo point{.nMaskID = mask.nMaskID,
                                   .nX = m_editor.X(.1 + m_round % 41 * .02),
                                   .nY = m_editor.Y(.15 + m_round % 13 * .05),
                                   .nInnerRadius = m_editor.Length(.03),
                                   .nOuterRadius = m_editor.Length(.045),
                                   .nFlow = 20,
                                   .bStrokeStart = 1};
        BaseMaskInfo record(MASK_TYPE_BRUSH);
        record.pMaskEntries = &mask;
        record.nMaskEntryCount = 1;
        record.pBrushPoints = &point;
        record.nBrushPointCount = 1;
        m_editor.Send(record);
        Render();
    }

    // Where the time of change() goes, in milliseconds. Crop and vignette leave no record, and are in the
    // rest, which is too small where effect data were made side by side.
    template <class Change>
    void ReportSteps(benchmark::State& state, Change change) {
        SetProperty(*m_engine, PROPERTY_PERFORMANCE, 1);
        const double start = platform::Seconds();
        change();
        double rest = platform::Seconds() - start;
        std::vector<PerformanceRecord> records;
        g_PerformanceCenter.GetRecords(m_editor.ImageID(), m_editor.BufferID(), records);
        SetProperty(*m_engine, PROPERTY_PERFORMANCE, 0);
        for (const PerformanceRecord& record : records) {
            const std::string name(record.name, strnlen(record.name, sizeof(record.name)));
            const bool isTask = record.nCategory == PERFORMANCE_TASK_5 && name != "Total";
            const bool isData = record.nCategory == PERFORMANCE_EFFECT_DATA;
            if (!isTask && !isData && record.nCategory != PERFORMANCE_PREPARE) continue;
            state.counters[isData ? "effect data" : name].value += 1e3 * record.dSeconds;
            rest -= record.dSeconds;
        }
        state.counters["the rest"] = 1e3 * rest;
    }

private:
    void Render() {
        m_editor.Start();
        Check(m_editor.Run(OutputInto(m_result)));
    }

    const Reference<IPixora2> m_engine = CreateEngine(&DllGetClassObject);
    Photo m_photo;
    Editor m_editor;
    std::vector<std::string> m_sliders;
    Picture m_result;
    double m_firstSeconds = 0;
    int32_t m_round = 0;
};

// The caches need two changes to see what the user is at. Answers whether the picture follows.
template <class Change>
bool WarmUp(const Session& session, Change change) {
    change();
    const Picture before = session.Result();
    change();
    return session.Result().pixels != before.pixels;
}

template <class Change>
void MeasureChange(benchmark::State& state, Session& session, Change change) {
    if (!WarmUp(session, change)) return state.SkipWithError("the picture stays as it is");
    bench::Measure(state, session.Pixels(), change);
    session.ReportSteps(state, change);
}

// The photo's width. The peak counts from before the engine gets the photo.
void Full(benchmark::State& state) {
    const Picture& photo = PhotoOf(static_cast<int32_t>(state.range(0)));
    bench::CopySeconds();  // takes its pictures from the same allocator, and keeps them
    const size_t before = platform::PagesInUse();
    platform::ResetPeakPages();
    Session session(photo, photo);
    MeasureChange(state, session, [&] { session.Move("exposure 1"); });
    state.counters["first_ms"] = 1e3 * session.FirstSeconds();
    state.counters["peak bytes a pixel"] = double(platform::PeakPages() - before) / double(session.Pixels());
}

void Slider(benchmark::State& state, const char* slider) {
    Session session(PhotoOf(kWidth), Preview());
    MeasureChange(state, session, [&] { session.Move(slider); });
}

// Tries them all, and posts the slowest with its name.
void SlowestSlider(benchmark::State& state) {
    Session session(PhotoOf(kWidth), Preview());
    std::map<double, std::string> bySeconds;
    for (const std::string& slider : session.Sliders()) {
        if (!WarmUp(session, [&] { session.Move(slider); }))
            return state.SkipWithError((slider + " changes nothing").c_str());
        double best = 1e9;
        for (int i = 0; i < 3; ++i) {
            const double start = platform::Seconds();
            session.Move(slider);
            best = std::min(best, platform::Seconds() - start);
        }
        bySeconds[best] = slider;
    }
    const std::string& slowest = bySeconds.rbegin()->second;
    state.SetLabel(slowest);
    MeasureChange(state, session, [&] { session.Move(slowest); });
}

// Noise removal would force a full render.
void Dab(benchmark::State& state) {
    Session session(PhotoOf(kWidth), Preview(), RealEditWithoutNoise);
    MeasureChange(state, session, [&] { session.Dab(); });
}

template <int kCount>
void Renders(benchmark::internal::Benchmark* benchmark) {
    benchmark->Iterations(kCount)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(Full)->Name("RenderPhoto/full")->Arg(2 * kWidth)->Arg(kWidth)->Apply(Renders<3>);
BENCHMARK_CAPTURE(Slider, a, "sharpness 1")->Name("RenderPhoto/full/preview/sharpness")->Apply(Renders<20>);
BENCHMARK_CAPTURE(Slider, b, "exposure 1")->Name("RenderPhoto/full/preview/exposure")->Apply(Renders<20>);
BENCHMARK(SlowestSlider)->Name("RenderPhoto/full/preview/slowest")->Apply(Renders<10>);
BENCHMARK(Dab)->Name("RenderPhoto/full/preview/dab")->Apply(Renders<20>);

}  // namespace
}  // namespace pixora::host
