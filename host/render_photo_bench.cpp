// A photographer moves one slider after another on a 24-megapixel photo, and on a preview.
#include <sys/resource.h>

#include <cstring>

#include "editor.h"
#include "mask_tools.h"
#include "pixel/image_stretch.h"
#include "runtime/bench_support.h"
#include "runtime/configuration.h"
#include "runtime/performance_center.h"
#include "runtime/task_names.h"

namespace pixora::host {
namespace {

// Other widths keep this ratio of 3 to 2: MakePhoto gives a photo 1936 wide 1936 * 4000 / 6000 =
// 1290 rows, rounded down.
constexpr int32_t kWidth = 6000, kHeight = 4000;
constexpr int64_t kPixels = int64_t{kWidth} * kHeight;
constexpr int32_t kPreviewWidth = 1936;  // 2.5 megapixels

// A sample enlarged, with the grain of a camera.
Picture MakePhoto(int32_t width) {
    Picture sample = ReadPicture(SAMPLES_FOLDER "landscape.jpg"), photo;
    photo.width = width;
    photo.height = width * kHeight / kWidth;
    // The width and height have to be set by now, as the pixels are allocated for them and
    // StretchImage then fills exactly that buffer.
    photo.Allocate();
    CImageStretch().StretchImage(HostRows(Describe(sample)), Describe(photo), MV_STRETCH_IPP_CUBIC);
    AddGrain(photo);
    return photo;
}

// One user's session: an engine, the photo given to it, the picture it renders into, and one
// record of settings that all methods change and push. Open comes first, because the other methods
// push to image 0, which Open sets. Methods that answer a bool give false as soon as the engine
// refuses a call.
class Session {
public:
    // The result starts as a copy of the photo, which is what lets IsEdited tell whether a render
    // has written anything. m_photo must stay declared before m_result, since members are
    // initialised in that order.
    explicit Session(int32_t width = kWidth) : m_photo(Shared(width)), m_result(m_photo) {
        m_edits.eEffectVersion = EFFECT_VERSION_8;
        m_edits.whiteBalanceSetting.nWhitePointTemperature = 5000;
        m_edits.whiteBalanceSetting.nTemperature = 5600;
        m_edits.toneSetting.dExposure = 0.3;
        m_edits.toneSetting.nContrast = 15;
        m_edits.saturationSetting.nSaturation = 12;
        m_edits.sharpnessSetting.fRadius = 5;
        m_edits.sharpnessSetting.fInfoRadius = 8;
        m_edits.sharpnessSetting.nDetail = 10;
        m_edits.sharpnessSetting.nAmount = 20;
        m_edits.outputBufferSetting = OutputInto(m_result);
    }

    // The chain stops at the first refusal: set the image, register the same pixels at ratio 1,
    // push the five edits, render. Settings changed in m_edits before this call are thus part of
    // the first render.
    bool Open() {
        const BufferData source = Describe(m_photo);
        return m_engine->SetImage(0, &source, 1.0f) == S_OK &&
               m_engine->RegisterImageRatio(0, 0, 1.0f, &source) == S_OK && PushEdits() && Render();
    }
    void Close() { m_engine->ReleaseAllImage(); }

    // The contrast stays within 10 to 29 and differs from the one before, so a render has
    // something new to do: 15 gives 10 + 16 % 20 = 26, then 17, 28, 19, 10.
    bool MoveContrast() {
        m_edits.toneSetting.nContrast = 10 + (m_edits.toneSetting.nContrast + 1) % 20;
        return Push({TASK_TONE}) && Render();
    }

    void UseCaches() { SetProperty(*m_engine, PROPERTY_ALL_CACHES, 1); }

    // This changes the record alone. The engine learns of it through PushEdits, so it has to be
    // called before Open.
    void AddLightAndClarity() {
        m_edits.toneSetting.nRecovery = m_edits.toneSetting.nFillLight = m_edits.claritySetting.nClarity = 50;
    }
    // Fill light climbs by one within 40 to 59: from 50 to 51 and on to 59, where 40 + 60 % 20
    // brings it back to 40.
    bool MoveLightSlider() {
        m_edits.toneSetting.nFillLight = 40 + (m_edits.toneSetting.nFillLight + 1) % 20;
        return Push({TASK_TONE}) && Render();
    }

    // One more exposure, through mask 0 of that kind, with all caches on.
    bool ExposeThrough(MaskType type) {
        UseCaches();
        AddMask(m_edits.toneMaskSetting, {type, 0}, {.dExposure = 1});
        // Nothing is rendered yet. The shape of mask 0 is sent by a later Paint or DragGradient,
        // and those render.
        return Push({TASK_TONE_MASK});
    }

    // Like ExposeThrough, this pushes the task without a render; Paint supplies the dabs of brush
    // mask 0.
    bool SmoothThroughBrush() {
        UseCaches();
        m_edits.skinSmoothSetting = {.nAmount = 70, .nLevel = 50, .mask = {MASK_TYPE_BRUSH, 0}};
        return Push({TASK_SKIN_SMOOTH});
    }

    // Dabs anywhere between two rows of the photo.
    bool Paint(int32_t count, int32_t top, int32_t bottom) {
        std::vector<BrushPointInfo> points;
        for (int32_t i = 0; i < count; ++i) {
            // Centres keep at least 100 columns from both sides, more than the outer radius of 90,
            // so no dab is cut there. A width of 1936 gives columns 100 to 1835.
            const auto x = static_cast<int32_t>(100 + m_random() % (m_photo.width - 200));
            // Rows run from top to bottom - 1. The bottom has to lie below the top, because the
            // difference is the divisor.
            const auto y = static_cast<int32_t>(top + m_random() % (bottom - top));
            // Each dab starts a stroke of its own, so scattered points are not parts of one long
            // line.
            points.push_back(
                {.nX = x, .nY = y, .nInnerRadius = 60, .nOuterRadius = 90, .nFlow = 50, .bStrokeStart = 1});
        }
        const BrushMaskInfo mask;
        return Send(MASK_TYPE_BRUSH, &mask, points) && Render();
    }

    bool DragGradient() {
        const GradientInfo gradient{0, static_cast<int32_t>(m_random() % m_photo.width), m_photo.height / 2,
                                    300, 60};
        return Send(MASK_TYPE_GRADIENT, &gradient) && Render();
    }

    // As a host that has moved one of them: it clears its list and pushes all edits anew.
    bool PushAnew(const std::vector<SpotSetting>& spots) {
        // The old list has to go before the edits are pushed, or they would be added to it. The
        // caller renders afterwards. Once a push fails, the rest of the loop pushes nothing more.
        bool bPushed = m_engine->Image_ClearTask(0, 0) == S_OK && PushEdits();
        for (const SpotSetting& spot : spots) {
            m_edits.spotSetting = spot;
            bPushed = bPushed && Push({TASK_SPOT_REMOVE});
        }
        return bPushed;
    }

    // The oval in a square, to be copied 1500 pixels to the right.
    bool PushObject(int32_t left, int32_t top, int32_t side, int32_t nCloneMode) {
        // The mask record merely points at these runs, so they have to stay alive until Send has
        // returned.
        const std::vector<MaskRun> runs = RunsOfOval({left, top, left + side, top + side});
        const SelectionMaskInfo oval{.nRunCount = static_cast<int32_t>(runs.size()), .pRuns = runs.data()};
        // The shift holds the place where the copy goes and not a distance: a square at column
        // 1800 goes to column 3300, in the same rows.
        m_edits.objectSetting = {.nMaskTaskID = TASK_SELECTION,
                                 .nSelectX = left,
                                 .nSelectY = top,
                                 .nSelectWidth = side,
                                 .nSelectHeight = side,
                                 .nShiftX = left + 1500,
                                 .nShiftY = top,
                                 .nCloneMode = nCloneMode};
        // The oval is sent before the task that refers to it by TASK_SELECTION.
        return Send(MASK_TYPE_SELECTION, &oval) && Push({TASK_OBJECT_REMOVE});
    }

    bool Render() { return Push({TASK_OUTPUT_BUFFER}) && m_engine->Image_RunAllTask(0, 0, ROI{}) == S_OK; }

    const Picture& Result() const { return m_result; }

    // The value stays within 5200 to 5999 and jumps by about 400 each time: 5600 gives 5200 + 5610
    // % 800 = 5210, the next is 5620, then 5230. No call repeats the value before it.
    bool MoveTemperature() {
        int32_t& temperature = m_edits.whiteBalanceSetting.nTemperature;
        temperature = 5200 + (temperature + 10) % 800;
        return Push({TASK_WHITE_BALANCE}) && Render();
    }

    void ForgetTimes() { m_engine->Image_StartRunAllTask(0, 0); }

    // This compares all pixels, so the benchmarks call it before they start to measure.
    bool IsEdited() const { return m_result.pixels != m_photo.pixels; }

private:
    // Enlarging the sample is done once for a width, and all sessions of that width share the
    // photo, so none may write to it. A map keeps its elements in place, so references stay valid
    // when another width is added.
    static Picture& Shared(int32_t width) {
        static std::map<int32_t, Picture> photos;
        if (!photos.contains(width)) photos[width] = MakePhoto(width);
        return photos[width];
    }
    // Wraps one mask entry in a record. Gradients and selections leave the points out, which gives
    // a count of 0.
    bool Send(MaskType type, const void* entry, const std::vector<BrushPointInfo>& points = {}) {
        BaseMaskInfo record(type);
        record.pMaskEntries = entry;
        record.nMaskEntryCount = 1;
        record.pBrushPoints = points.data();
        record.nBrushPointCount = static_cast<int32_t>(points.size());
        return m_engine->Image_AddEffectInfo(0, 0, &record) == S_OK;
    }
    // Each push hands over the whole record m_edits; eTaskID tells which of its settings is meant.
    // Tasks go out in the order of the list, up to the first that is refused.
    bool Push(std::initializer_list<TaskID> tasks) {
        return std::ranges::all_of(tasks, [&](TaskID task) {
            m_edits.eTaskID = task;
            return m_engine->Image_PushTask(0, 0, &m_edits) == S_OK;
        });
    }
    bool PushEdits() {
        return Push({TASK_WHITE_BALANCE, TASK_TONE, TASK_CLARITY, TASK_SATURATION, TASK_SHARPNESS});
    }

    Picture& m_photo;
    Picture m_result;
    const Reference<IPixora2> m_engine = CreateEngine(&DllGetClassObject);
    TrTaskInfo m_edits;
    // It has the default seed, so every session draws the same places and runs can be compared.
    std::minstd_rand m_random;
};

using Slider = bool (Session::*)();

// Where the time of a render goes, in milliseconds by step.
template <class Render>
std::map<std::string, double> TimeSteps(Session& session, Render render) {
    // Recording is on for this one render alone. Earlier records are dropped first by ForgetTimes,
    // as they would be added to the sums below.
    s_lEnablePerf = 1;
    session.ForgetTimes();
    render();
    s_lEnablePerf = 0;
    std::vector<PerformanceRecord> records;
    g_PerformanceCenter.GetRecords(0, 0, records);
    std::map<std::string, double> steps;
    for (const PerformanceRecord& record : records) {
        if (record.nCategory != PERFORMANCE_TASK_4 && record.nCategory != PERFORMANCE_PREPARE) continue;
        // A name may fill its array without a closing zero, hence strnlen. Steps that ran several
        // times under one name are summed.
        steps[std::string(record.name, strnlen(record.name, sizeof(record.name)))] += 1e3 * record.dSeconds;
    }
    return steps;
}

// The steps come from one more render after the measured ones, so that recording does not slow
// what is measured.
void ReportSteps(benchmark::State& state, Session& session, Slider move) {
    for (const auto& [name, time] : TimeSteps(session, [&] { (session.*move)(); }))
        state.counters[name] = time;
}

void Next(benchmark::State& state) {
    Session session;
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::CopySeconds();  // takes its pictures from the same allocator, and keeps them
    // The baseline is taken when the photo and the result exist already, so those two do not
    // count. What Open leaves in use does.
    const size_t before = platform::PagesInUse();
    if (!session.Open() || !session.IsEdited()) state.SkipWithError("not rendered");
    // The peak starts anew here, or the first render would hide that of the later ones.
    platform::ResetPeakPages();
    bench::Measure(state, kPixels, [&] {
        if (!session.MoveContrast()) state.SkipWithError("not rendered");
    });
    state.counters["peak bytes a pixel"] = static_cast<double>(platform::PeakPages() - before) / kPixels;
    ReportSteps(state, session, &Session::MoveContrast);
}
BENCHMARK(Next)->Name("RenderPhoto/next")->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

long PageFaults() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt;
}

// The move is rendered under Measure first, then three times more, then once between two readings
// of the page faults, and a last time for the steps.
void Preview(benchmark::State& state, Slider move) {
    Session session(kPreviewWidth);
    session.UseCaches();
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    if (!session.Open() || !session.IsEdited()) state.SkipWithError("not rendered");
    const auto render = [&] {
        if (!(session.*move)()) state.SkipWithError("not rendered");
    };
    bench::Measure(state, int64_t{session.Result().width} * session.Result().height, render);
    for (int i = 0; i < 3; ++i) render();  // until the caches have seen which slider moves
    const long before = PageFaults();
    render();
    state.counters["page faults"] = static_cast<double>(PageFaults() - before);
    ReportSteps(state, session, move);
}
// The argument is the number of workers, which the benchmarks read as state.range(0).
void OnOneAndAll(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Preview, a, &Session::MoveContrast)
    ->Name("RenderPhoto/preview/contrast")
    ->Apply(OnOneAndAll);
BENCHMARK_CAPTURE(Preview, b, &Session::MoveTemperature)
    ->Name("RenderPhoto/preview/white_balance")
    ->Apply(OnOneAndAll);

void First(benchmark::State& state) {
    Session session;
    bench::Measure(state, kPixels, [&] {
        if (!session.Open()) state.SkipWithError("not rendered");
        // Without this, the next round would not open the photo into an empty engine. It is part
        // of the measured time.
        session.Close();
    });
}
BENCHMARK(First)->Name("RenderPhoto/first")->UseManualTime()->Unit(benchmark::kMillisecond);

// Times step(), which has to change the picture.
template <class Step>
void MeasurePainting(benchmark::State& state, const Session& session, bool bReady, Step step) {
    // A step that leaves the picture as it was would give a fine time for no work, so one trial
    // step is compared with this copy before the timing starts.
    const Picture before = session.Result();
    if (!bReady || !step() || session.Result().pixels == before.pixels) state.SkipWithError("not painted");
    bench::Measure(state, int64_t{before.width} * before.height, [&] {
        if (!step()) state.SkipWithError("not rendered");
    });
}

// The photo's width, and the number of dabs that lie in its upper half.
void PaintDab(benchmark::State& state) {
    Session session(static_cast<int32_t>(state.range(0)));
    const int32_t height = session.Result().height;
    const bool bReady = session.Open() && session.ExposeThrough(MASK_TYPE_BRUSH) &&
                        session.Paint(static_cast<int32_t>(state.range(1)), 0, height / 2);
    // New dabs keep clear of the earlier ones: those reach at most 89 rows below the middle, while
    // a new one begins 250 - 90 = 160 rows below it.
    MeasurePainting(state, session, bReady, [&] { return session.Paint(1, height / 2 + 250, height - 100); });
}
// Four runs: both widths, each with a mask that is empty at first and with one of 20'000 dabs.
BENCHMARK(PaintDab)
    ->Name("Paint/dab")
    ->ArgsProduct({{kWidth, kPreviewWidth}, {0, 20'000}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void PaintSkin(benchmark::State& state) {
    Session session(kPreviewWidth);
    // The first dab belongs to the preparation, so the measured ones meet a mask that is already
    // in use.
    const auto dab = [&] { return session.Paint(1, 100, session.Result().height - 100); };
    MeasurePainting(state, session, session.Open() && session.SmoothThroughBrush() && dab(), dab);
}
BENCHMARK(PaintSkin)->Name("Paint/dab/skin_smoothing")->UseManualTime()->Unit(benchmark::kMillisecond);

void PaintGradient(benchmark::State& state) {
    Session session(kPreviewWidth);
    const bool bReady = session.Open() && session.ExposeThrough(MASK_TYPE_GRADIENT) && session.DragGradient();
    MeasurePainting(state, session, bReady, [&] { return session.DragGradient(); });
}
BENCHMARK(PaintGradient)->Name("Paint/gradient")->UseManualTime()->Unit(benchmark::kMillisecond);

// The photo's width; a preview has the caches on.
void WithLight(benchmark::State& state) {
    Session session(static_cast<int32_t>(state.range(0)));
    // This has to come before Open, which pushes the tone and the clarity.
    session.AddLightAndClarity();
    if (state.range(0) == kPreviewWidth) session.UseCaches();
    if (!session.Open() || !session.IsEdited()) state.SkipWithError("not rendered");
    bench::Measure(state, state.range(0) * session.Result().height, [&] {
        if (!session.MoveLightSlider()) state.SkipWithError("not rendered");
    });
    ReportSteps(state, session, &Session::MoveLightSlider);
}
BENCHMARK(WithLight)
    ->Name("RenderPhoto/light")
    ->Arg(kWidth)
    ->Arg(kPreviewWidth)
    ->Iterations(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Light alone, on a screenful out of the middle of the photo.
void LightView(benchmark::State& state) {
    const Picture picture = MakePhoto(kWidth);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    Photo photo(*engine, 1, picture);
    Editor editor(photo, 1, picture);
    editor.task.eEffectVersion = EFFECT_VERSION_8;
    editor.task.toneSetting = {.nRecovery = 50, .nFillLight = 50};
    editor.Push(TASK_TONE);
    Picture view = Resized(picture, 1920, 1080);
    bench::Measure(state, 1920 * 1080, [&] {
        // The region is the middle of the photo: (6000 - 1920) / 2 = 2040 and (4000 - 1080) / 2 =
        // 1460. Its size equals that of the view, so nothing is scaled.
        if (editor.Run(OutputInto(view), {2040, 1460, 1920, 1080}) != S_OK)
            state.SkipWithError("not rendered");
    });
}
BENCHMARK(LightView)->Name("Light/view")->Iterations(20)->UseManualTime()->Unit(benchmark::kMillisecond);

// ---- Retouch ----

// Times the tasks of spots and objects alone, in renders of what push(round) has pushed.
template <class Push>
void MeasureRetouch(benchmark::State& state, Push push) {
    Session session;
    if (!session.Open()) state.SkipWithError("not rendered");
    const Picture before = session.Result();
    double best = 1e9;
    // It grows with each render, so that push can ask for another place each time and get no
    // earlier result back.
    int32_t round = 0;
    for (auto _ : state) {
        const auto render = [&] {
            if (!push(session, round++) || !session.Render()) state.SkipWithError("not rendered");
        };
        // Pushing and rendering both run while times are recorded, but of all steps the four below
        // are counted.
        std::map<std::string, double> steps = TimeSteps(session, render);
        double time = 0;
        for (const TaskID task :
             {TASK_GENERATE_SPOT, TASK_APPLY_SPOT, TASK_GENERATE_OBJECT, TASK_APPLY_OBJECT})
            time += steps[GetTaskName(task)];
        // The benchmark wants seconds and gets the time of those tasks instead of the whole
        // render.
        state.SetIterationTime(time / 1e3);
        best = std::min(best, time);
    }
    // A best time of 0 means that in some round none of the four tasks was recorded. A picture
    // that equals the one before the retouch is no result either.
    if (best == 0 || session.Result().pixels == before.pixels) state.SkipWithError("not retouched");
    state.counters["best_ms"] = best;
    // The best time as a multiple of bench::CopySeconds(), which makes machines of different speed
    // comparable.
    state.counters["copies"] = best / 1e3 / bench::CopySeconds();
}
void SixRenders(benchmark::internal::Benchmark* benchmark) {
    benchmark->Iterations(6)->UseManualTime()->Unit(benchmark::kMillisecond);
}

// The radius includes the feather.
SpotSetting SpotAt(int32_t x, int32_t y, int32_t radius, int32_t style = 1) {
    // The two centres lie 2 * radius + 5 apart, so the circles do not touch. A radius of 50
    // becomes 40 with a feather of 10, and the centres are 105 columns apart.
    return {x + 2 * radius + 5, y, x, y, radius - radius / 5, style, 100, radius / 5};
}

// In ten rows over the whole photo; none meets another.
std::vector<SpotSetting> ManySpots(int32_t count, int32_t width, int32_t shift = 0) {
    std::vector<SpotSetting> spots;
    // The count has to be a multiple of ten: below ten the columns would be 0 and a divisor, and a
    // remainder would start an eleventh row beneath the photo. For 200 spots at width 6000 there
    // are 20 columns, 300 apart, and rows 400 apart.
    const int32_t columns = count / 10, height = width * kHeight / kWidth;
    for (int32_t i = 0; i < count; ++i)
        spots.push_back(
            SpotAt(40 + shift + i % columns * (width / columns), 40 + i / columns * (height / 10), 30));
    return spots;
}

void OneSpot(benchmark::State& state, int32_t style) {
    // The spot moves by one column a round, so each round has a new one to compute.
    MeasureRetouch(state, [&](Session& session, int32_t round) {
        return session.PushAnew({SpotAt(2300 + round, 1500, static_cast<int32_t>(state.range(0)), style)});
    });
}
BENCHMARK_CAPTURE(OneSpot, a, 1)
    ->Name("Spot/heal")
    ->ArgsProduct({{20, 50, 100, 300, 1000}})
    ->Apply(SixRenders);
BENCHMARK_CAPTURE(OneSpot, b, 0)->Name("Spot/clone")->Arg(300)->Apply(SixRenders);

void OneObject(benchmark::State& state, int32_t nCloneMode) {
    MeasureRetouch(state, [&](Session& session, int32_t round) {
        return session.PushObject(1800 + round, 1400, static_cast<int32_t>(state.range(0)), nCloneMode);
    });
}
BENCHMARK_CAPTURE(OneObject, a, 1)->Name("Object/seamless")->Arg(300)->Arg(1000)->Apply(SixRenders);
BENCHMARK_CAPTURE(OneObject, b, 2)->Name("Object/copy")->Arg(1000)->Apply(SixRenders);

// With bMoved, all 200 spots shift by a column each round and have to be made anew; without it the
// same list comes back each time.
void AllSpots(benchmark::State& state, bool bMoved) {
    MeasureRetouch(state, [&](Session& session, int32_t round) {
        return session.PushAnew(ManySpots(200, kWidth, bMoved ? round : 0));
    });
}
BENCHMARK_CAPTURE(AllSpots, a, true)->Name("Retouch/first")->Apply(SixRenders);
BENCHMARK_CAPTURE(AllSpots, b, false)->Name("Retouch/kept")->Apply(SixRenders);

void DragSpot(benchmark::State& state) {
    Session session(kPreviewWidth);
    session.UseCaches();
    std::vector<SpotSetting> spots = ManySpots(100, kPreviewWidth);
    // Of ten spots in a row, number 55 is the sixth in the sixth row, near the middle of the
    // preview.
    const int32_t start = spots[55].nDstY;
    const bool bReady = session.Open() && session.PushAnew(spots) && session.Render();
    MeasurePainting(state, session, bReady, [&, round = 0]() mutable {
        // One end of the spot moves 1 to 19 rows down and then returns to the start; the other 99
        // spots are pushed unchanged.
        spots[55].nDstY = start + ++round % 20;
        return session.PushAnew(spots) && session.Render();
    });
}
BENCHMARK(DragSpot)->Name("Retouch/drag")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
