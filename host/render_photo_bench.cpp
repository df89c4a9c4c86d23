// A photographer moves one slider after another on a 24-megapixel photo.
#include <cstring>

#include "editor.h"
#include "pixel/image_stretch.h"
#include "runtime/bench_support.h"
#include "runtime/configuration.h"
#include "runtime/performance_center.h"

namespace pixora::host {
namespace {

constexpr int32_t kWidth = 6000, kHeight = 4000;
constexpr int64_t kPixels = int64_t{kWidth} * kHeight;

// A sample enlarged, with the grain of a camera.
Picture MakePhoto() {
    Picture sample = ReadPicture(SAMPLES_FOLDER "landscape.jpg"), photo;
    photo.width = kWidth;
    photo.height = kHeight;
    photo.Allocate();
    CImageStretch().StretchImage(HostRows(Describe(sample)), Describe(photo), MV_STRETCH_IPP_CUBIC);
    AddGrain(photo);
    return photo;
}

class Session {
public:
    Session() : m_photo(Shared()), m_result(m_photo) {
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

    bool Open() {
        const BufferData source = Describe(m_photo);
        return m_engine->SetImage(0, &source, 1.0f) == S_OK &&
               m_engine->RegisterImageRatio(0, 0, 1.0f, &source) == S_OK &&
               Push({TASK_WHITE_BALANCE, TASK_TONE, TASK_SATURATION, TASK_SHARPNESS}) && Render();
    }
    void Close() { m_engine->ReleaseAllImage(); }

    bool MoveSlider() {
        m_edits.toneSetting.nContrast = 10 + (m_edits.toneSetting.nContrast + 1) % 20;
        return Push({TASK_TONE}) && Render();
    }

    void ForgetTimes() { m_engine->Image_StartRunAllTask(0, 0); }

    bool IsEdited() const { return m_result.pixels != m_photo.pixels; }

private:
    static Picture& Shared() {
        static Picture photo = MakePhoto();
        return photo;
    }
    bool Push(std::initializer_list<TaskID> tasks) {
        return std::ranges::all_of(tasks, [&](TaskID task) {
            m_edits.eTaskID = task;
            return m_engine->Image_PushTask(0, 0, &m_edits) == S_OK;
        });
    }
    bool Render() { return Push({TASK_OUTPUT_BUFFER}) && m_engine->Image_RunAllTask(0, 0, ROI{}) == S_OK; }

    Picture& m_photo;
    Picture m_result;
    const Reference<IPixora2> m_engine = CreateEngine(&DllGetClassObject);
    TrTaskInfo m_edits;
};

// Where the time of one more render goes, in milliseconds.
void ReportSteps(benchmark::State& state, Session& session) {
    s_lEnablePerf = 1;
    session.ForgetTimes();
    session.MoveSlider();
    s_lEnablePerf = 0;
    std::vector<PerformanceRecord> records;
    g_PerformanceCenter.GetRecordCount(0, 0);
    g_PerformanceCenter.GetRecords(0, 0, records);
    for (const PerformanceRecord& record : records) {
        if (record.nCategory != PERFORMANCE_TASK_4 && record.nCategory != PERFORMANCE_PREPARE) continue;
        state.counters[std::string(record.name, strnlen(record.name, sizeof(record.name)))] +=
            1e3 * record.dSeconds;
    }
}

void Next(benchmark::State& state) {
    Session session;
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::CopySeconds();  // takes its pictures from the same allocator, and keeps them
    const size_t before = platform::PagesInUse();
    if (!session.Open() || !session.IsEdited()) state.SkipWithError("not rendered");
    platform::ResetPeakPages();
    bench::Measure(state, kPixels, [&] {
        if (!session.MoveSlider()) state.SkipWithError("not rendered");
    });
    state.counters["peak bytes a pixel"] = static_cast<double>(platform::PeakPages() - before) / kPixels;
    ReportSteps(state, session);
}
BENCHMARK(Next)->Name("RenderPhoto/next")->Arg(1)->Arg(8)->UseManualTime()->Unit(benchmark::kMillisecond);

void First(benchmark::State& state) {
    Session session;
    bench::Measure(state, kPixels, [&] {
        if (!session.Open()) state.SkipWithError("not rendered");
        session.Close();
    });
}
BENCHMARK(First)->Name("RenderPhoto/first")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
