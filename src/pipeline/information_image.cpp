/*
 * Runs measuring tasks on a small copy of the picture and remembers with what each was measured,
 * so that an unchanged request costs nothing. Update filters and sorts the tasks, Measure compares
 * each with its last measurement, and Run renders it behind the edits it depends on. The pixels of
 * the copy are made at the first run that reads them. The lock taken in Update covers the
 * renderer, the copy and the measurements.
 */
#include "pipeline/information_image.h"

#include <algorithm>

#include "pixel/image_stretch.h"
#include "pixel/reduced_size.h"
#include "runtime/guarded.h"
#include "tasks/task_manager.h"

namespace pixora {
namespace {

// The renderer needs scale and size before there are pixels. The ratio comes from the rounded
// width, so a picture 2000 wide reduced to 500 gives 0.25 and a host scale four times as large.
SourceInfo SourceWithoutPixels(const ImageProperty& property) {
    const BufferData layout = ReducedLayout(property.buffer);
    return property.SourceAt(static_cast<float>(layout.nWidth) / static_cast<float>(property.buffer.nWidth),
                             layout);
}

}  // namespace

BufferData ReducedLayout(const HostRows& picture) {
    BufferData small{{}, picture};
    const MVRECT size = ReducedRect(picture.nWidth, picture.nHeight);
    small.nWidth = size.Width();
    small.nHeight = size.Height();
    small.nStride = small.nWidth * PixelLayoutOf(picture.ePixelFormat).BytesPerPixel();
    // The region of the full picture would not fit the small one.
    small.rectROI = {};
    return small;
}

HRESULT MakeReducedPicture(const HostRows& picture, WorkingPicture& reduced) {
    BufferData small = ReducedLayout(picture);
    auto pages = platform::Pages::Scratch(static_cast<size_t>(small.nStride) * small.nHeight);
    CHECK_ALLOC(pages);
    small.pBuffer = pages.Data<uint8_t>();
    CHECK_HR(CImageStretch().StretchImage(picture, small, MV_STRETCH_IPP_LINEAR));
    CHECK_HR(MakeWorkingPicture(small, reduced));
    // Without pages of its own the working picture still uses the scratch pixels, so it has to
    // take them over, or its rows would point to freed memory.
    if (!reduced.pages) reduced.pages = std::move(pages);
    return S_OK;
}

InformationImage::InformationImage(const ImageProperty& property, Kept& keptByPicture)
    : m_master(property.buffer),
      m_renderer(property, SourceWithoutPixels(property), keptByPicture, nullptr) {}

HRESULT InformationImage::Update(const RenderRequest& request, const PropertyBlock& properties,
                                 const CFeaturePointsAdjuster& faces) {
    const std::lock_guard lock(m_lock);
    PropertyBlock own = properties;
    // These stay off whatever the host has set; the data cache keeps the host's choice.
    own[RUN_OPENCL] = own[RUN_FAST_MASK] = own[RUN_CACHE_IMAGE] = 0;
    m_renderer.ApplyProperty(own);
    m_renderer.Services().buffer.Get<CFeaturePointsAdjuster>().TakeFrom(faces,
                                                                        m_renderer.Source().fHostScale);

    // For a task without effect nothing is measured.
    TaskList list = request.infoTasks, asking = request.tasks;
    std::erase_if(asking, [](const auto& task) { return task->IsNoEffect(); });
    m_renderer.Factory().Table().DropUnlinked(list, asking);

    // Information tasks look at the picture as white balance and tone make it.
    for (const TaskID id : {TASK_WHITE_BALANCE, TASK_TONE}) {
        const auto found = FindTask(request.tasks, id);
        // The edits join only if there is something to measure. Alone they would make the list
        // pointless.
        if (!list.empty() && found != request.tasks.end()) list.push_back(*found);
    }
    // Sorting puts the edits in front of the tasks that look at them, and the loop below relies on
    // it: a task sees only the edits collected so far.
    SortTasks(list);

    HRESULT hr = S_OK;
    PlannedTasks edits, measured;
    for (const auto& setting : list) {
        PlannedTask task{setting, m_renderer.Factory().GetTaskProcesor(*setting)};
        if (!task.processor || task.processor->IsNoEffect(*setting)) continue;
        task.nRevision = task.processor->GetRevision(m_renderer.Source(), *setting);
        (setting->bInfoTask ? measured : edits).push_back(task);
        if (!setting->bInfoTask) continue;
        const TaskKind& kind = task.processor->Kind();
        // Other tasks get an empty list of edits, so a change of tone does not make them measure
        // again.
        const bool bEdited = kind.eStage == TaskStage::Block && !kind.bUnedited;
        const HRESULT hrTask = Measure(task, bEdited ? edits : PlannedTasks(), request);
        // Keeps the first failure while the loop goes on to the remaining tasks.
        if (!FAILED(hr)) hr = hrTask;
    }
    if (request.bHostList) m_renderer.Services().buffer.Get<CDataCacheManager>().KeepOnly(measured);
    return hr;
}

HRESULT InformationImage::Measure(const PlannedTask& task, PlannedTasks edits, const RenderRequest& request) {
    Measurement now{std::move(edits), task.processor->GetWorkColorSpace()};
    now.tasks.push_back(task);
    // The first access creates an entry without tasks, which cannot match a list that holds at
    // least the task itself.
    Measurement& then = m_measured[{task.ID(), task.setting->eEffectVersion}];
    if (then.eColorSpace == now.eColorSpace && AreSameTasks(then.tasks, now.tasks)) return S_OK;

    // Emptied before the run, so that after a failure nothing matches and the next Update tries
    // again.
    then = {};
    const HRESULT hr = LOG_HR(Guarded([&] { return Run(now.tasks, request); }));
    if (FAILED(hr)) {
        // Takes away the old record, which would otherwise pass for a measurement of the new
        // request.
        m_renderer.Services().picture.Get<CEffectDataContainer>().SetRecord(*task.setting, nullptr);
        return hr;
    }
    then = std::move(now);
    return S_OK;
}

// Each information task has a render of its own, so none runs or fails because of another.
HRESULT InformationImage::Run(const PlannedTasks& tasks, const RenderRequest& request) {
    SourceInfo source = m_renderer.Source();
    if (tasks.back().processor->Kind().eStage == TaskStage::Block) {
        // Made once and then used again by all later runs. A failure leaves no pages, so the next
        // run tries anew.
        if (!m_picture.pages) CHECK_HR(MakeReducedPicture(m_master, m_picture));
        source.picture = m_picture.rows;
    }
    RenderRequest own{.pSource = &source, .bCaches = true, .pCancelled = request.pCancelled};
    for (const PlannedTask& task : tasks) own.tasks.push_back(task.setting);
    return m_renderer.Render(own);
}

}  // namespace pixora
