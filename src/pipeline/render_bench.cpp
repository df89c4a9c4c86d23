/*
 * Times renders of a 24-megapixel picture and the step that turns a host picture into a working
 * one. Studio owns a source picture of noise, an output picture and a master image, whose effects
 * are replaced by plain table lookups, so the time goes to the pipeline rather than to costly
 * effects. A benchmark pushes tasks into the studio, renders into the output and, where the tables
 * should leave the picture alone, compares output and source byte for byte before it measures.
 */
#include <cstring>
#include <numeric>

#include "pipeline/cache_buffer_task.h"
#include "pipeline/master_image.h"
#include "runtime/bench_support.h"
#include "tasks/output_task.h"

#define PIXORA_INL "runtime/kernel_test.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Looks each sample up in a table; without one it does nothing.
struct TableSetting final : CBaseEffectSetting {
    std::vector<uint16_t> table;

    explicit TableSetting(TaskID task) { eTaskID = task; }
    std::shared_ptr<CBaseTaskInfo> DeepCopy() const override { return std::make_shared<TableSetting>(*this); }
    // The cast is unchecked, so other must be a TableSetting too. The task IDs are not compared.
    bool IsEqual(const CBaseTaskInfo* other) const override {
        return static_cast<const TableSetting*>(other)->table == table;
    }
    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_NOTIMPL; }
};

class TableTask final : public CBaseTaskProcessor {
public:
    TableTask() : CBaseTaskProcessor(kGlobalTask) {}
    bool IsInPlace() const override { return true; }

private:
    HRESULT ProcessTask(const SourceInfo&, const CBaseTaskInfo& task, BaseTaskData&, const PixelBuffer& input,
                        PixelBuffer& output) const override {
        const auto& table = static_cast<const TableSetting&>(task).table;
        // The task runs in place, so returning without a write leaves the pixels as they are.
        if (table.empty()) return S_OK;
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(Lookup)>::Run(input.View(), output.View(), table);
    }
};

// Studio takes its tasks from the front of this list, so the order decides which ones a benchmark
// with fewer than 20 tasks gets.
constexpr TaskRow kTableTasks[] = {
    MakeTaskRow<TableTask>(TASK_TONE, 3),           MakeTaskRow<TableTask>(TASK_LEVEL, 3),
    MakeTaskRow<TableTask>(TASK_LEVEL_RGB, 3),      MakeTaskRow<TableTask>(TASK_TONE_CURVE, 3),
    MakeTaskRow<TableTask>(TASK_TONE_CURVE_RGB, 3), MakeTaskRow<TableTask>(TASK_CAMERA_CORRECT, 3),
    MakeTaskRow<TableTask>(TASK_CLARITY, 3),        MakeTaskRow<TableTask>(TASK_SATURATION, 3),
    MakeTaskRow<TableTask>(TASK_HSL_COLOR, 3),      MakeTaskRow<TableTask>(TASK_SPLIT_TONE, 3),
    MakeTaskRow<TableTask>(TASK_LIGHT, 3),          MakeTaskRow<TableTask>(TASK_WHITE_BALANCE, 3),
    MakeTaskRow<TableTask>(TASK_BLACK_WHITE, 3),    MakeTaskRow<TableTask>(TASK_BW_TINT, 3),
    MakeTaskRow<TableTask>(TASK_COLOR_REPLACE, 3),  MakeTaskRow<TableTask>(TASK_COLOR_SPLASH, 3),
    MakeTaskRow<TableTask>(TASK_SHARPNESS, 3),      MakeTaskRow<TableTask>(TASK_GRAIN, 3),
    MakeTaskRow<TableTask>(TASK_VIGNETTE, 3),       MakeTaskRow<TableTask>(TASK_SKIN_SMOOTH, 3),
};

// A host's 24-megapixel picture in 8-bit sRGB.
struct HostPicture {
    static constexpr int32_t kWidth = 6000, kHeight = 4000;
    static constexpr size_t kBytes = size_t{4} * kWidth * kHeight;
    platform::Pages pages{kBytes};

    std::shared_ptr<COutputBufferSetting> Output() const {
        auto output = std::make_shared<COutputBufferSetting>();
        output->pBuffer = pages.Data<uint8_t>();
        output->nWidth = kWidth;
        output->nHeight = kHeight;
        // Rows lie without padding, 24000 bytes each, which lets operator== compare the whole
        // memory at once.
        output->nStride = kWidth * 4;
        return output;
    }
    HostRows Rows() const { return OutputRows(*Output()); }
    bool operator==(const HostPicture& other) const {
        return std::memcmp(pages.Data(), other.pages.Data(), kBytes) == 0;
    }
};

class Studio {
public:
    explicit Studio(size_t tasks, bool bCacheImage = false) {
        // The fixed seed gives the same picture in each run. Every byte keeps the low 8 bits of
        // one random number, the fourth channel included.
        std::minstd_rand random(1);
        std::generate_n(m_source.pages.Data<uint8_t>(), HostPicture::kBytes, std::ref(random));
        m_properties[RUN_CACHE_IMAGE] = bCacheImage;
        m_master = std::make_unique<CMasterImage>(
            ImageProperty{m_source.Rows(), 1.0f, m_properties, &m_engines, &m_table});
        // Has to come before the first Push, which asks the master for image 0.
        m_master->RegisterRatio(0, 1.0f, m_source.Rows());
        for (const TaskRow& row : std::span(kTableTasks).first(tasks)) {
            Push(std::make_shared<TableSetting>(row.eTaskID));
        }
    }
    void Push(const std::shared_ptr<CBaseTaskInfo>& task) { m_master->GetImage(0)->PushTasks({task}, {}); }
    HRESULT Render(const ROI& region = {}) {
        // An output leaves the task list once it is answered, so each render needs a new one.
        Push(m_output.Output());
        return m_master->RunAllTask(0, region);
    }
    TaskList Tasks() {
        TaskList tasks;
        std::shared_ptr<CBaseTaskInfo> task;
        // The list tells no size here: the index grows until GetTask returns something other than
        // S_OK.
        while (m_master->GetImage(0)->GetTask(static_cast<uint32_t>(tasks.size()), task) == S_OK) {
            tasks.push_back(task);
        }
        return tasks;
    }

    HostPicture m_source, m_output;

private:
    // The master image gets pointers to the table and the engines and reads the source's rows. It
    // is declared last so that it is destroyed first, while all of them still exist.
    const TaskTable m_table{{kOutputTasks, kCacheTasks, kTableTasks}};
    CEffectHandler m_engines;
    PropertyBlock m_properties = kInitialProperties;
    std::unique_ptr<CMasterImage> m_master;
};

constexpr int64_t kPixels = int64_t{HostPicture::kWidth} * HostPicture::kHeight;

void OutputOnly(benchmark::State& state) {
    Studio studio(0);
    // This render is not timed. Without effects, the way from 8 bits to the working format and
    // back has to return the very same bytes.
    if (FAILED(studio.Render()) || !(studio.m_output == studio.m_source)) state.SkipWithError("wrong pixels");
    platform::ResetPeakPages();
    // Taken after the first render, so the counter shows only what a further render needs at its
    // peak beyond the memory that is already held.
    const size_t before = platform::PagesInUse();
    bench::Measure(state, kPixels, [&] { studio.Render(); });
    state.counters["MB"] = static_cast<double>(platform::PeakPages() - before) / 1e6;
}
BENCHMARK(OutputOnly)->Name("Render/OutputOnly")->UseManualTime()->Unit(benchmark::kMillisecond);

// Each render has another last task than the one before, as while a slider moves.
void LastOfTenChanged(benchmark::State& state) {
    Studio studio(10, state.range(0));
    TaskList tasks = studio.Tasks();
    std::vector<uint16_t> table(65536);
    std::iota(table.begin(), table.end(), uint16_t{0});
    uint16_t highest = 65535;
    const auto change = [&](const CBaseTaskInfo& task) {
        // The table maps each value to itself except the highest, which sinks by one per call:
        // 65534, then 65533. That makes each pushed table differ from the one before, yet moves
        // white too little to show in 8 bits.
        table[65535] = --highest;
        const auto changed = std::make_shared<TableSetting>(task.eTaskID);
        changed->table = table;
        studio.Push(changed);
    };
    // New tasks have empty tables and would do nothing, so each gets a full one first. The loop
    // walks a copy of the list, which the pushes do not touch.
    for (const auto& task : tasks) change(*task);
    const auto render = [&] {
        change(*tasks.back());
        studio.Render();
    };
    // Untimed renders let caches fill before the check. By then 13 changes have brought the
    // highest entry to 65522.
    for (int i = 0; i < 3; ++i) render();
    if (!(studio.m_output == studio.m_source)) state.SkipWithError("wrong pixels");
    bench::Measure(state, kPixels, render);
}
BENCHMARK(LastOfTenChanged)
    ->Name("Render/LastOfTenChanged")
    ->ArgName("cache")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// The tables stay empty, so the 20 tasks return at once and the time is mostly what a render of 64
// x 64 pixels costs around them.
void Small(benchmark::State& state) {
    Studio studio(20);
    if (studio.Tasks().size() != 20) state.SkipWithError("tasks are missing");
    for (auto _ : state) {
        if (FAILED(studio.Render({3000, 2000, 64, 64, 0}))) state.SkipWithError("failed");
    }
}
BENCHMARK(Small)->Name("Render/Small")->UseRealTime()->Unit(benchmark::kMillisecond);

void Register(benchmark::State& state) {
    const HostPicture source;
    std::memset(source.pages.Data(), 255, HostPicture::kBytes);
    bench::Measure(state, kPixels, [&] {
        // Lives inside the timed function, so getting and releasing its memory counts as well.
        WorkingPicture picture;
        // White, 255 in each byte, must become 65535. The sample checked is the last of the
        // picture: row 3999, and 6000 pixels of 4 samples end at index 23999.
        if (FAILED(MakeWorkingPicture(source.Rows(), picture)) ||
            reinterpret_cast<uint16_t*>(picture.rows.Row(3999))[23999] != 65535) {
            state.SkipWithError("wrong pixels");
        }
    });
}
BENCHMARK(Register)->Name("Register/Srgb8")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
