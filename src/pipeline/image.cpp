#include "pipeline/image.h"

#include <algorithm>

#include "pipeline/block_run.h"
#include "pipeline/front_steps.h"
#include "pipeline/render_plan.h"
#include "pipeline/scale_task.h"
#include "pipeline/step_time.h"
#include "pixel/buffer_control.h"
#include "runtime/configuration.h"
#include "runtime/guarded.h"
#include "tasks/output_task.h"

namespace pixora {
namespace {

template <class Function>
HRESULT Stage(const char* name, Function run) {
    DbgLog("INTERFACE: %s%s", name, "() entry");
    const HRESULT hr = run();
    if (!FAILED(hr)) DbgLog("INTERFACE: %s%s", name, "() end");
    return hr;
}

// A picture that only the render sees.
struct Picture {
    COutputBufferSetting setting;
    platform::Pages pages;

    HRESULT Create(const MVRECT& rect, PixelFormat format, ColorSpace space) {
        setting.nWidth = rect.Width();
        setting.nHeight = rect.Height();
        setting.nStride = setting.nWidth * PixelLayoutOf(format).BytesPerPixel();
        setting.ePixelFormat = format;
        setting.eColorSpace = space;
        pages = platform::Pages(static_cast<size_t>(setting.nStride) * setting.nHeight);
        CHECK_ALLOC(pages);
        setting.pBuffer = pages.Data<uint8_t>();
        return S_OK;
    }
};

}  // namespace

CImage::CImage(const ImageProperty& property, WorkingPicture picture, float fRatio,
               CEffectDataContainer& pool)
    : m_fScale(property.fScale / fRatio),
      m_picture(std::move(picture)),
      m_EffectDataPool(pool),
      m_services{&m_DataCacheManager, &m_ImageCacheManager, nullptr, &m_sharpnessInfo},
      m_factory(*property.pTaskTable, *property.pEffectHandler, m_services),
      m_DataCacheManager(m_factory, property.makeDataCaches()),
      m_ImageCacheManager(m_factory) {
    m_SourceInfo.source = m_picture.rows;
    m_SourceInfo.fScale = fRatio;
    m_SourceInfo.fHostScale = m_fScale;
    ApplyProperty(property.nPropertyValues);
}

// ---- Edits ----

HRESULT CImage::PushTasks(const TaskList& tasks, const TaskList& infoTasks) {
    std::lock_guard lock(m_lock);
    for (const auto& task : tasks) {
        ScaleTaskInfo(*task, m_fScale);
        AddOrReplaceTask(task, m_ptrTaskInfos);
        SortTasks(m_ptrTaskInfos);
        DbgLog("PushTask: (%s)", GetTaskName(task->eTaskID).c_str());
    }
    for (const auto& task : infoTasks) AddOrReplaceTask(task, m_infoTasks);
    return S_OK;
}

HRESULT CImage::SetTasks(TaskList tasks) {
    std::lock_guard lock(m_lock);
    m_ptrTaskInfos.clear();
    for (const auto& task : tasks) AddOrReplaceTask(task, m_ptrTaskInfos);
    SortTasks(m_ptrTaskInfos);
    return S_OK;
}

HRESULT CImage::PopTask(std::shared_ptr<CBaseTaskInfo>& ptrTask) {
    std::lock_guard lock(m_lock);
    const HRESULT hr = CTaskManager::PopTask(ptrTask);
    m_settingsOfHost.Keep(ptrTask);
    return hr;
}

HRESULT CImage::GetTask(uint32_t index, std::shared_ptr<CBaseTaskInfo>& ptrTask) {
    std::lock_guard lock(m_lock);
    const HRESULT hr = CTaskManager::GetTask(index, ptrTask);
    m_settingsOfHost.Keep(ptrTask);
    return hr;
}

HRESULT CImage::EraseTask(uint32_t beginIndex, uint32_t endIndex) {
    std::lock_guard lock(m_lock);
    return CTaskManager::EraseTask(beginIndex, endIndex);
}

HRESULT CImage::ClearTask() {
    std::lock_guard lock(m_lock);
    m_infoTasks.clear();
    return CTaskManager::ClearTask();
}

HRESULT CImage::ApplyProperty(const PropertyBlock& values) {
    std::lock_guard lock(m_lock);
    m_nPropertyValues = values;
    m_DataCacheManager.SetEnable(values[RUN_CACHE_DATA]);
    m_ImageCacheManager.SetCacheImageEnable(values[RUN_CACHE_IMAGE]);
    m_factory.UseOpenCL(values[RUN_OPENCL]);
    return S_OK;
}

HRESULT CImage::ReleaseTaskProcessors() {
    std::lock_guard lock(m_lock);
    m_factory.ReleaseTaskProcessors();
    return S_OK;
}

void CImage::SetPixelsPerBlock(int64_t nPixels) {
    std::lock_guard lock(m_lock);
    m_nPixelsPerBlock = nPixels;
}

// ---- Renders ----

HRESULT CImage::StartRunAllTask() {
    m_bCancelled = false;
    return S_OK;
}

HRESULT CImage::CancelRunAllTask() {
    m_bCancelled = true;
    return S_OK;
}

HRESULT CImage::RunAllTask(const ROI& region, const PrepareRun& prepareRun) {
    std::lock_guard lock(m_lock);
    const auto guarded = [](auto&& function) {
        return Guarded([&] {
            try {
                return function();
            } catch (...) {
                DbgLog("[CImage::RunAllTask] Exception!!!");
                throw;
            }
        });
    };
    const RenderPlanner planner(
        {m_SourceInfo, m_factory, m_ImageCacheManager, m_nPropertyValues, m_nPixelsPerBlock});
    RenderPlan plan;
    HRESULT hr = guarded([&] { return planner.Plan(region, m_ptrTaskInfos, plan); });
    if (!FAILED(hr)) {
        const StepTime time(PERFORMANCE_RUN, "Run All Task");
        hr = guarded([&] { return Run(planner, plan, prepareRun); });
        std::erase_if(m_ptrTaskInfos, [](const auto& task) { return IsOneShot(*task); });
    }
    if (FAILED(hr)) return m_nPropertyValues[RUN_OPENCL] ? PIXORA_E_OPENCL : hr;
    return S_OK;
}

HRESULT CImage::Run(const RenderPlanner& planner, RenderPlan& plan, const PrepareRun& prepareRun) {
    const TaskRunner runner(m_EffectDataPool, m_bCancelled);
    if (prepareRun) CHECK_HR(prepareRun(GetInfoTasks()));
    UpdateConditions(plan.blockTasks);
    CHECK_HR(planner.PlanGroups(plan));
    if (!plan.front.empty()) {
        CHECK_HR(Stage("CImage::m_fnProcessFront", [&] {
            return RunFrontSteps(plan, m_SourceInfo, runner, m_nPropertyValues[RUN_VIDEO_MODE]);
        }));
    }
    HRESULT hrMissing = S_OK;
    CHECK_HR(m_fnGenerateEffectData(plan.blockTasks, hrMissing));
    const HRESULT hr = MakePicture(plan, runner);
    return FAILED(hr) && FAILED(hrMissing) ? hrMissing : hr;  // the first failure
}

HRESULT CImage::MakePicture(const RenderPlan& plan, const TaskRunner& runner) {
    const HostRows output = OutputRows(plan.output);
    if (plan.finish.empty()) {
        if (plan.blockTasks.empty() && !output.HasSamples()) return S_OK;
        return m_fnProcessBlock(plan, runner, plan.output);
    }

    // Crop and vignette read four samples a pixel, whatever the host takes.
    const HostRows& wanted = output.HasSamples() ? output : m_SourceInfo.source;
    const PixelFormat format = wanted.ePixelFormat == PF_BGRA64 ? PF_BGRA64 : PF_BGRA32;
    Picture rendered;
    CHECK_HR(rendered.Create(plan.rectSource, format, wanted.eColorSpace));
    CHECK_HR(m_fnProcessBlock(plan, runner, rendered.setting));
    return m_fnProcessTail(plan, runner, OutputRows(rendered.setting));
}

// Information tasks look at the picture as white balance and tone make it.
TaskList CImage::GetInfoTasks() const {
    TaskList tasks = m_infoTasks;
    for (const TaskID id : {TASK_WHITE_BALANCE, TASK_TONE}) {
        const auto found = FindTask(m_ptrTaskInfos, id);
        if (!tasks.empty() && found != m_ptrTaskInfos.end()) tasks.push_back(*found);
    }
    return tasks;
}

// Tasks with unchanged settings make another picture where these changed, so the caches start anew.
void CImage::UpdateConditions(const TaskList& tasks) {
    std::vector<int64_t> conditions{s_lEnableProPhotoRGB, m_nPropertyValues[RUN_OPENCL]};
    for (const auto& task : tasks) {
        const int64_t nRevision = m_EffectDataPool.GetLinkedRevision(task->eTaskID, task->eEffectVersion);
        if (nRevision) conditions.push_back(nRevision);
    }
    if (conditions == m_conditions) return;
    m_conditions = std::move(conditions);
    m_ImageCacheManager.ResetSnapShot();
    m_DataCacheManager.ForgetRuns();
}

// A task whose data cannot be made goes on without, and most tasks then fail. hrMissing says why.
HRESULT CImage::m_fnGenerateEffectData(const TaskList& tasks, HRESULT& hrMissing) {
    for (const auto& task : tasks) {
        if (task->eCategory != CATEGORY_EFFECT && task->eCategory != CATEGORY_MASK_ARRAY) continue;
        const bool bForce = m_nPropertyValues[RUN_FORCE_REGEN_EFFECT_DATA];
        if (!bForce && !m_EffectDataPool.UpdateSetting(*task, m_SourceInfo)) continue;
        const StepTime time(PERFORMANCE_EFFECT_DATA, "(GE) ", task->eTaskID);
        const HRESULT hr = m_EffectDataPool.Generate(task, *m_factory.GetTaskProcesor(*task), m_SourceInfo);
        if (hr == E_OUTOFMEMORY || hr == E_POINTER) return hr;
        if (FAILED(hr) && hr != E_NOTIMPL && !FAILED(hrMissing)) hrMissing = hr;
    }
    return S_OK;
}

HRESULT CImage::m_fnProcessBlock(const RenderPlan& plan, const TaskRunner& runner,
                                 const COutputBufferSetting& output) {
    struct CacheRun {
        CDataCacheManager& cache;
        ~CacheRun() { cache.EndRun(); }
    };
    return Stage("CImage::m_fnProcessBlock", [&]() -> HRESULT {
        const auto count = static_cast<int32_t>(plan.blocks.size());
        DbgLog("[m_fnProcessBlock] block count: (%d) block height: (%d)", count, plan.blocks[0].Height());
        const CacheRun run{m_DataCacheManager};
        CHECK_HR(m_DataCacheManager.BeginRun(plan.rectSource, plan.blockTasks));
        CHECK_HR(m_DataCacheManager.PrepareBlocks(plan.blockTasks, m_SourceInfo.source, count));
        const BlockRun blocks(plan, m_SourceInfo, runner, m_ImageCacheManager, output);
        return blocks.Run(!m_nPropertyValues[RUN_SBMT]);
    });
}

HRESULT CImage::m_fnProcessTail(const RenderPlan& plan, const TaskRunner& runner, const HostRows& rendered) {
    return Stage("CImage::m_fnProcessTail", [&]() -> HRESULT {
        HostRows result = OutputRows(plan.output);
        Picture unseen;  // for a histogram of a picture that nobody wants
        if (!result.HasSamples()) {
            CHECK_HR(
                unseen.Create(plan.finish.back().part.rect, rendered.ePixelFormat, rendered.eColorSpace));
            result = OutputRows(unseen.setting);
        }
        HostRows source = rendered;
        for (const FinishStep& step : plan.finish) {
            if (m_bCancelled) return E_FAIL;
            CHECK_HR(step.processor->Finish(*step.setting, step.part, source, result));
            source = result;
        }
        if (!plan.histogram.processor) return S_OK;
        OwnedPixelBuffer buffer;
        CHECK_HR(CBufferControl::m_fnPreProcessInputBuffer(result, buffer, true));
        return runner.RunTask(plan.histogram, m_SourceInfo, buffer, buffer);
    });
}

}  // namespace pixora
