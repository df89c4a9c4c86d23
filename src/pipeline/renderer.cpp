/*
 * Carries out one render from the request to the finished picture. Render plans first, on its own
 * copy of the source, and only then lets RunPlan run the front steps, the faces, the blocks and
 * the tail steps, all of which share one Run. RunPlan either makes the whole picture or repairs a
 * sub-region of the one kept from an earlier render. Both ways write pixels in m_fnProcessBlock,
 * and m_fnProcessTail finishes or copies them where they did not go straight to the host. Caches
 * outlive the render and are emptied when their conditions change.
 */
#include "pipeline/renderer.h"

#include <optional>

#include "opencl/memory_pool.h"
#include "opencl/status.h"
#include "pipeline/all_masks.h"
#include "pipeline/block_plan.h"
#include "pipeline/block_run.h"
#include "pipeline/face_run.h"
#include "pipeline/information_image.h"
#include "pipeline/step_time.h"
#include "pixel/buffer_control.h"
#include "runtime/configuration.h"
#include "runtime/guarded.h"
#include "runtime/region_kernel.h"
#include "tasks/output_task.h"

namespace pixora {
namespace {

// The end is logged on success only, so an entry without an end in the log marks the stage that
// failed or threw.
template <class Function>
HRESULT Stage(const char* name, Function run) {
    DbgLog("INTERFACE: %s%s", name, "() entry");
    const HRESULT hr = run();
    if (!FAILED(hr)) DbgLog("INTERFACE: %s%s", name, "() end");
    return hr;
}

template <class Function>
HRESULT WithoutExceptions(Function run) {
    return Guarded([&] {
        try {
            return run();
        } catch (...) {
            DbgLog("[CImage::RunAllTask] Exception!!!");
            // This handler only writes the log. Rethrowing leaves it to Guarded what the caller
            // gets.
            throw;
        }
    });
}

// The device that is selected when a render starts serves it to its end. Twins know only the working space,
// with samples up to 65535.
class RenderDevice {
public:
    RenderDevice(bool bOpenCL, const HostRows& picture, CTaskProcessorFactory& factory) : m_factory(factory) {
        // Where the picture does not fit, the target stays empty: no pool is made, the factory
        // uses no twins, and the render runs as if OpenCL were off.
        const bool bFits = s_lEnableProPhotoRGB && picture.nChannelBoundary == 65535;
        const OclTarget target = bOpenCL && bFits ? GetOclTarget() : OclTarget();
        if (target) m_pool.emplace(target);
        // UseTwins hands back the former choice, which the destructor restores, so the factory
        // does not stay on this render's device after a failure or an early return.
        m_before = factory.UseTwins(!target         ? TwinRows::None
                                    : target.bIntel ? TwinRows::All
                                                    : TwinRows::Portable);
    }
    ~RenderDevice() { m_factory.UseTwins(m_before); }

    CMemoryPool* Pool() { return m_pool ? &*m_pool : nullptr; }

private:
    CTaskProcessorFactory& m_factory;
    TwinRows m_before;
    std::optional<CMemoryPool> m_pool;
};

}  // namespace

// Bundles what the steps of one render pass on. Except for the runner these are references to
// locals of the caller, so a Run must not outlive that call, and even a const Run lets a step
// change the plan and the source.
struct Renderer::Run {
    const RenderRequest& request;
    SourceInfo& source;
    const BlockPlanner& planner;
    RenderPlan& plan;
    CFaceBeautifyTasks& faces;
    TaskRunner runner;
};

Renderer::Renderer(const ImageProperty& property, const SourceInfo& source, Kept& keptByPicture,
                   InformationImage* pInformation)
    : m_SourceInfo(source),
      m_pInformation(pInformation),
      m_services{keptByPicture},
      m_factory(*property.pTaskTable, *property.pEffectHandler, m_services) {
    // The cache managers are bound by the default initializers of their members, which are done
    // before this body runs. ApplyProperty needs them.
    ApplyProperty(property.nPropertyValues);
}

void Renderer::ApplyProperty(const PropertyBlock& values) {
    m_nPropertyValues = values;
    m_DataCacheManager.SetEnable(values[RUN_CACHE_DATA]);
    CFaceBeautifyTasks::SetCacheDataEnable(m_services, values[RUN_CACHE_DATA]);
    m_ImageCacheManager.SetCacheImageEnable(values[RUN_CACHE_IMAGE]);
    // The kept picture is dropped as soon as the switch goes off, which frees its memory and keeps
    // a later switch-on from building on an old state.
    if (!values[RUN_FAST_MASK]) m_fastMask.Release();
}

HRESULT Renderer::Render(const RenderRequest& request, bool* pbRefused) {
    const bool bOpenCL = m_nPropertyValues[RUN_OPENCL];
    // A copy, because the render writes its own context into it and m_SourceInfo has to serve the
    // next render unchanged.
    SourceInfo source = request.pSource ? *request.pSource : m_SourceInfo;
    RenderDevice device(bOpenCL, source.picture, m_factory);
    const auto records = HoldRecordsOfPicture(m_services.picture);
    RenderPlan plan;
    // The task and mapping pointers lead into the local plan, which is still empty here and is
    // filled by the planners later. The plan must therefore stay where it is until the render
    // ends.
    source.render = {.nSerial = NewRevision(),
                     .pTasks = &plan.tasks,
                     .pMappings = &plan.mappings,
                     .bHostList = request.bHostList,
                     .bCaches = request.bCaches,
                     .bVideoMode = m_nPropertyValues[RUN_VIDEO_MODE] != 0,
                     .pCancelled = request.pCancelled,
                     .pOpenCL = device.Pool()};
    const PlannedImage image{source, m_factory, m_ImageCacheManager, m_nPropertyValues, m_nPixelsPerBlock};
    CFaceBeautifyTasks faces(request, source, m_services, m_factory);
    HRESULT hr = WithoutExceptions([&]() -> HRESULT {
        // The order counts: the brush task joins the list first, faces.Plan may then change the
        // list, and only after that does the planner take it over. The masks check the finished
        // plan.
        TaskList tasks = m_masks.WithBrushTask(request.tasks);
        CHECK_HR(faces.Plan(tasks));
        CHECK_HR(RenderPlanner(image).Plan(request.region, std::move(tasks), plan));
        return m_masks.Check(plan);
    });
    // Set after planning and not again, so a failure in RunPlan leaves it false and the caller can
    // tell the two apart.
    if (pbRefused) *pbRefused = FAILED(hr);
    if (FAILED(hr)) return hr;

    const StepTime time(PERFORMANCE_RUN, bOpenCL ? "(OCL) Run All Task" : "Run All Task");
    const BlockPlanner planner(image);
    hr = WithoutExceptions([&] {
        return RunPlan({request, source, planner, plan, faces, TaskRunner(m_EffectDataPool, bOpenCL)});
    });
    if (FAILED(hr)) return hr;
    // Reached only after success, so points of a failed render are not kept.
    faces.KeepFinalPoints();
    return S_OK;
}

// A task whose information or effect data cannot be made goes on without, and most tasks then fail. The
// answer is the first failure.
HRESULT Renderer::RunPlan(const Run& run) {
    RenderPlan& plan = run.plan;
    if (run.request.bHostList) m_masks.ForgetUnnamed(run.request);
    HRESULT hrMissing = S_OK;
    if (m_pInformation) {
        hrMissing = m_pInformation->Update(run.faces.ForInformation(), m_nPropertyValues,
                                           m_services.buffer.Get<CFeaturePointsAdjuster>());
    }
    // Missing information is normally just remembered. Without memory, or when the render was
    // cancelled, going on has no use.
    if (hrMissing == E_OUTOFMEMORY || (FAILED(hrMissing) && run.source.render.IsCancelled()))
        return hrMissing;

    run.planner.PlanTasks(plan);
    // Has to stand before the front steps, which get the rectangle only through the source.
    run.source.render.rectFront = plan.rectFront;
    m_services.buffer.BeginRender(run.source);
    if (!plan.front.empty()) {
        CHECK_HR(Stage("CImage::m_fnProcessFront",
                       [&] { return run.runner.RunWithoutPixels(plan.front, run.source); }));
    }

    // The information was made earlier, so its failure is the first one and probably the reason
    // for this one.
    if (const HRESULT hr = LOG_HR(run.faces.Run(plan, run.planner, run.runner)); FAILED(hr))
        return FAILED(hrMissing) ? hrMissing : hr;

    // Needs the mapping that the faces leave behind, so it follows their run. The source already
    // points to plan.mappings, and block tasks see the new value through it.
    plan.mappings = m_masks.Update(plan, run.source, run.faces.GetMaskMapping());
    // Comes before the search for a sub-region, because changed conditions release the picture
    // that the search would build on.
    if (run.request.bCaches) UpdateConditions(run);
    // No value means that the whole picture must be made. An empty rectangle means that the kept
    // picture is still right and only the tail is left to do.
    const auto subRegion = KeepsPicture(run) ? m_fastMask.FindSubRegion(plan, run.source) : std::nullopt;
    if (run.request.bCaches && !subRegion) {
        m_masks.BeginFullRender(plan, run.source,
                                m_nPropertyValues[RUN_CACHE_IMAGE] || m_nPropertyValues[RUN_CACHE_DATA]);
    }
    std::optional<FastMask::Recipe> recipe;
    // Taken before the pixels are made but stored only after the tail steps have succeeded, so a
    // failed render never describes the kept picture.
    if (KeepsPicture(run)) recipe = m_fastMask.RecipeOf(plan, run.source);

    HRESULT hr = subRegion ? RunAllTaskFastMask(run, *subRegion, hrMissing) : MakePicture(run, hrMissing);
    if (!FAILED(hr)) hr = run.runner.RunWithoutPixels(plan.tail, run.source);
    if (!FAILED(hr) && recipe) m_fastMask.Keep(std::move(*recipe));
    // A missing piece alone does not fail the render. With E_FAIL from the information and
    // E_INVALIDARG from a block the answer is E_FAIL, but with S_OK from the blocks it is S_OK.
    return FAILED(hr) && FAILED(hrMissing) ? hrMissing : hr;
}

// Only a host list rendered with caches into a real output qualifies. A side render would
// otherwise replace the picture that the next edit builds on.
bool Renderer::KeepsPicture(const Run& run) const {
    return m_nPropertyValues[RUN_FAST_MASK] && run.request.bHostList && run.request.bCaches &&
           OutputRows(run.plan.output).HasSamples();
}

// Every task makes another picture where these changed, so the caches start anew.
void Renderer::UpdateConditions(const Run& run) {
    const RenderContext& render = run.source.render;
    const OclTarget target = render.pOpenCL ? render.pOpenCL->Target() : OclTarget();
    // The device counts by its address and the face cache by its revision, with 0 where there is
    // none. The list is empty before the first render with caches, so that one always clears.
    std::vector<int64_t> conditions{s_lEnableProPhotoRGB, m_nPropertyValues[RUN_OPENCL],
                                    reinterpret_cast<int64_t>(target.device.get()), target.bSharedMemory,
                                    run.plan.pFaceCache ? run.plan.pFaceCache->GetRevision() : 0};
    if (conditions == m_conditions) return;
    m_conditions = std::move(conditions);
    m_ImageCacheManager.ResetSnapShot();
    m_DataCacheManager.ClearCache();
    m_masks.ForgetPicture();
    m_fastMask.Release();
}

// Drawing one table keeps one worker busy, so they are made side by side.
HRESULT Renderer::m_fnGenerateEffectData(const Run& run, HRESULT& hrMissing) {
    std::vector<const PlannedTask*> stale;
    for (const PlannedTask& task : run.plan.blockTasks) {
        const CBaseTaskInfo& setting = *task.setting;
        if (setting.eCategory != CATEGORY_EFFECT && setting.eCategory != CATEGORY_MASK_ARRAY) continue;
        const bool bForce = m_nPropertyValues[RUN_FORCE_REGEN_EFFECT_DATA];
        // With the force switch on, each task of the two categories is made again and
        // UpdateSetting is not asked.
        if (bForce || m_EffectDataPool.UpdateSetting(setting, *task.processor, run.source))
            stale.push_back(&task);
    }
    struct Made {
        HRESULT hr;
        double seconds;
    };
    // Sized before the work starts, so each part writes its own element and no lock is needed.
    std::vector<Made> made(stale.size());
    CHECK_HR(RunParts(static_cast<int32_t>(stale.size()), [&](int32_t index) {
        const double start = platform::Seconds();
        const HRESULT hr =
            m_EffectDataPool.Generate(stale[index]->setting, *stale[index]->processor, run.source);
        made[index] = {hr, platform::Seconds() - start};
        // Success is reported even for a failed table. The others are still made, and the loop
        // below judges the results in task order, whichever finished first.
        return S_OK;
    }));
    for (size_t i = 0; i < stale.size(); ++i) {
        const auto& [hr, seconds] = made[i];
        const char* const text = IsTwin(*stale[i]) ? "(GE)(OCL) " : "(GE) ";
        RecordStep(PERFORMANCE_EFFECT_DATA, seconds, text, stale[i]->ID());
        // These two end the render. E_NOTIMPL means nothing to make and is no failure, and any
        // other failure is remembered unless an earlier one already is.
        if (hr == E_OUTOFMEMORY || hr == E_POINTER) return hr;
        if (FAILED(hr) && hr != E_NOTIMPL && !FAILED(hrMissing)) hrMissing = hr;
    }
    return S_OK;
}

HRESULT Renderer::MakePicture(const Run& run, HRESULT& hrMissing) {
    const RenderPlan& plan = run.plan;
    std::optional<MaskUpkeep::OwnSlots> ownSlots;
    // Without caches the masks are drawn in slots of their own, which last until this method
    // returns, so this render does not disturb those of the host.
    if (!run.request.bCaches) ownSlots.emplace(m_masks);
    CHECK_HR(run.planner.PlanGroups(run.plan, run.request.bCaches));
    CHECK_HR(m_fnGenerateEffectData(run, hrMissing));
    const HostRows output = OutputRows(plan.output);
    // The short way: with nothing to finish and nothing to keep, the blocks write straight into
    // the host's buffer. Without tasks and without an output there is nothing to do.
    if (plan.finish.empty() && !KeepsPicture(run)) {
        if (plan.blockTasks.empty() && !output.HasSamples()) return S_OK;
        return m_fnProcessBlock(run, plan.output);
    }

    // Crop and vignette read four samples a pixel, whatever the host takes.
    const HostRows& wanted = output.HasSamples() ? output : run.source.picture;
    // A BGR24 output with a crop is therefore rendered as BGRA32 and loses its fourth sample in
    // the finishing, while BGRA64 keeps its 16 bits.
    const bool bAsWanted = plan.finish.empty() || wanted.ePixelFormat == PF_BGRA64;
    RenderedPicture own;
    RenderedPicture& rendered = KeepsPicture(run) ? m_fastMask.BeginPicture() : own;
    CHECK_HR(
        rendered.Create(plan.rectSource, bAsWanted ? wanted.ePixelFormat : PF_BGRA32, wanted.eColorSpace));
    CHECK_HR(m_fnProcessBlock(run, rendered.Output()));
    return m_fnProcessTail(run, rendered);
}

// The sub-region is a small render without caches, which leaves snapshot and data caches as they are. Its new
// dabs join the earlier ones in the slots where they can: otherwise each dab would draw all those around it.
HRESULT Renderer::RunAllTaskFastMask(const Run& run, const MVRECT& subRegion, HRESULT& hrMissing) {
    if (!subRegion.IsEmpty()) {
        DbgLog("[m_fnSubRegionTaskInfos] create sub-region output: (%d, %d, %d)", subRegion.Width(),
               subRegion.Height(), 4 * subRegion.Width());
        // Narrowing happens on a copy, because the tail still needs the full plan. The blocks are
        // cleared so that PlanTasks cuts the small rectangle anew.
        RenderPlan plan = run.plan;
        plan.rectSource = subRegion;
        plan.blocks.clear();
        // A snapshot task would otherwise store the sub-region as if it were the picture.
        std::erase_if(plan.blockTasks, [](const auto& task) { return task.ID() == TASK_CACHE_BUFFER; });
        run.planner.PlanTasks(plan);
        CHECK_HR(run.planner.PlanGroups(plan, false));

        const RenderRequest request;
        SourceInfo source = run.source;
        // Both places must say so: the steps here ask the request, whose default is no caches, and
        // the tasks ask the source. The copied source still points to the tasks and mappings of
        // the outer plan.
        source.render.bCaches = source.render.bHostList = false;
        std::optional<MaskUpkeep::OwnSlots> ownSlots;
        if (!m_services.buffer.Get<MaskData>().CanDrawOn()) ownSlots.emplace(m_masks);
        const Run small{request, source, run.planner, plan, run.faces, run.runner};
        CHECK_HR(m_fnGenerateEffectData(small, hrMissing));
        // Writes into the kept picture at the place of the sub-region. The pixels around it stay
        // from the earlier render.
        CHECK_HR(m_fnProcessBlock(small, m_fastMask.Picture().Output(subRegion)));
    }
    return m_fnProcessTail(run, m_fastMask.Picture());
}

HRESULT Renderer::m_fnProcessBlock(const Run& run, const COutputBufferSetting& output) {
    struct CacheRun {
        CDataCacheManager& cache;
        // Ends the cache run on each way out, also when a block fails or throws.
        ~CacheRun() { cache.EndRun(); }
    };
    return Stage("CImage::m_fnProcessBlock", [&]() -> HRESULT {
        const RenderPlan& plan = run.plan;
        DbgLog("[m_fnProcessBlock] block count: (%zu) block height: (%d)", plan.blocks.size(),
               plan.blocks[0].Height());
        const CacheRun cacheRun{m_DataCacheManager};
        if (run.request.bHostList) m_DataCacheManager.KeepOnly(plan.blockTasks);
        if (run.request.bCaches) m_DataCacheManager.BeginRun(plan.blockTasks);
        const BlockRun blocks(plan, run.source, run.runner, m_ImageCacheManager, output);
        const HRESULT hr = blocks.Run(!m_nPropertyValues[RUN_SBMT]);
        CMemoryPool* const pOpenCL = run.source.render.pOpenCL;
        // After a failure the pool is not emptied here. It goes with the RenderDevice when the
        // render ends.
        if (FAILED(hr) || !pOpenCL) return hr;
        return OclGuarded("CMemoryPool::ReleaseAll", [&] { pOpenCL->ReleaseAll(); });
    });
}

HRESULT Renderer::m_fnProcessTail(const Run& run, const RenderedPicture& rendered) {
    return Stage("CImage::m_fnProcessTail", [&]() -> HRESULT {
        const RenderPlan& plan = run.plan;
        HostRows result = OutputRows(plan.output);
        // Blocks of a cancelled render may be unfinished, so the host's buffer is left alone
        // instead of getting a partial picture.
        if (plan.finish.empty()) return run.source.render.IsCancelled() ? E_FAIL : rendered.CopyTo(result);

        HostRows source = OutputRows(rendered.Output());
        const HostRows output = result;
        RenderedPicture unseen;  // for a histogram where the host takes no picture, or three samples a pixel
        const bool bNarrow = plan.histogram.processor && output.HasSamples() && output.Channels() != 4;
        if (!output.HasSamples() || bNarrow) {
            // The last finishing step decides the size, since a crop makes the result smaller than
            // what was rendered.
            CHECK_HR(unseen.Create(plan.finish.back().part.rect, source.ePixelFormat, source.eColorSpace));
            result = OutputRows(unseen.Output());
        }
        for (const FinishStep& step : plan.finish) {
            if (run.source.render.IsCancelled()) return E_FAIL;
            CHECK_HR(step.processor->Finish(*step.setting, step.part, source, result));
            // The first step goes from the rendered picture to the result and later ones work in
            // place: a vignette after a crop reads and writes the same rows, so a step must bear
            // equal input and output.
            source = result;
        }
        if (!plan.histogram.processor) return S_OK;
        OwnedPixelBuffer buffer;
        const bool bConverted = result.eColorSpace != plan.histogram.processor->GetWorkColorSpace();
        CHECK_HR(CBufferControl::m_fnPreProcessInputBuffer(result, buffer, bConverted));
        // Until now the finished picture is only in the unseen one. This is where a host with
        // three samples a pixel gets it.
        if (bNarrow) CHECK_HR(WriteHostRows(buffer, output));
        SourceInfo finished = run.source;
        // The buffer starts at its own origin, so the rectangles are set to it and not to the
        // place in the source. They are changed in a copy, as tail steps still read run.source.
        finished.rectInput = finished.rectOutput = finished.rectBlock = buffer.Rect();
        return run.runner.RunTask(plan.histogram, finished, buffer, buffer);
    });
}

}  // namespace pixora
