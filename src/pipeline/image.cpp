/*
 * Guards one buffer's edits and its renderer with a single lock. Edits change the two task lists,
 * and a render works on a request built from copies of them. What needs pixels or edits goes
 * through WhileOpen, which refuses once the buffer is closed. Cancelling goes past the lock
 * through an atomic flag that the request points to.
 */
#include "pipeline/image.h"

#include <algorithm>

#include "pipeline/face_run.h"
#include "pipeline/render_plan.h"
#include "runtime/guarded.h"
#include "runtime/task_names.h"

namespace pixora {

CImage::CImage(const ImageProperty& property, WorkingPicture picture, float fRatio, Kept& keptByPicture,
               InformationImage& information)
    : m_picture(std::move(picture)),
      m_renderer(property, property.SourceAt(fRatio, m_picture.rows), keptByPicture, &information) {}

// ---- Edits ----

HRESULT CImage::PushTasks(const TaskList& tasks, const TaskList& infoTasks) {
    return WhileOpen([&] {
        const Scale scale(m_renderer.Source().fHostScale);
        TaskList allTasks = m_ptrTaskInfos, allInfoTasks = m_infoTasks;  // half an edit would be a wrong one
        for (const auto& task : tasks) {
            if (scale.HostPixels() != 1.0f) task->ScaleBy(scale);
            AddOrReplaceTask(task, allTasks);
            SortTasks(allTasks);
            DbgLog("PushTask: (%s)", GetTaskName(task->eTaskID).c_str());
        }
        for (const auto& task : infoTasks) AddOrReplaceTask(task, allInfoTasks);
        // Both lists change together and only here, so a failure in the loops above leaves the old
        // edits whole.
        m_ptrTaskInfos.swap(allTasks);
        m_infoTasks.swap(allInfoTasks);
        return S_OK;
    });
}

HRESULT CImage::PopTask(std::shared_ptr<CBaseTaskInfo>& ptrTask) {
    return WhileOpen([&] {
        const HRESULT hr = CTaskManager::PopTask(ptrTask);
        // Runs whatever PopTask answered, and after it, because the information tasks are checked
        // against the list as it now stands.
        m_renderer.Factory().Table().DropUnlinked(m_infoTasks, m_ptrTaskInfos);
        return hr;
    });
}

HRESULT CImage::GetTask(uint32_t index, std::shared_ptr<CBaseTaskInfo>& ptrTask) {
    return WhileOpen([&] { return CTaskManager::GetTask(index, ptrTask); });
}

HRESULT CImage::EraseTask(uint32_t beginIndex, uint32_t endIndex) {
    return WhileOpen([&] {
        const HRESULT hr = CTaskManager::EraseTask(beginIndex, endIndex);
        m_renderer.Factory().Table().DropUnlinked(m_infoTasks, m_ptrTaskInfos);
        return hr;
    });
}

HRESULT CImage::ClearTask() {
    return WhileOpen([&] {
        m_infoTasks.clear();
        return CTaskManager::ClearTask();
    });
}

HRESULT CImage::ApplyProperty(const PropertyBlock& values) {
    // Takes the lock without asking whether the buffer is closed, since neither pixels nor edits
    // are needed.
    std::lock_guard lock(m_lock);
    m_renderer.ApplyProperty(values);
    return S_OK;
}

HRESULT CImage::ReleaseTaskProcessors() {
    std::lock_guard lock(m_lock);
    m_renderer.Factory().ReleaseTaskProcessors();
    return S_OK;
}

void CImage::SetPixelsPerBlock(int64_t nPixels) {
    std::lock_guard lock(m_lock);
    m_renderer.SetPixelsPerBlock(nPixels);
}

void CImage::Close() {
    // Waits for a running render to end; those that come later find m_bClosed set.
    std::lock_guard lock(m_lock);
    m_bClosed = true;
}

// ---- Renders ----

HRESULT CImage::StartRunAllTask() {
    m_bCancelled = false;
    return S_OK;
}

HRESULT CImage::CancelRunAllTask() {
    // Must not take the lock, which the render that is to be stopped is holding.
    m_bCancelled = true;
    return S_OK;
}

HRESULT CImage::RunAllTask(const ROI& region) {
    return WhileOpen([&] {
        // Starts as true, so a render that fails before it has decided counts as refused and the
        // queries stay in the list.
        bool bRefused = true;
        const HRESULT hr = Guarded([&] { return m_renderer.Render(HostRequest(region), &bRefused); });
        if (!bRefused) std::erase_if(m_ptrTaskInfos, [](const auto& task) { return IsOneShot(*task); });
        std::erase_if(m_ptrTaskInfos, [](const auto& task) { return IsFaceTaskInfo(*task); });
        // With RUN_OPENCL on, this code replaces any failure of the render, that of a refused call
        // included. A closed buffer still answers E_INVALIDARG, because WhileOpen does not get
        // this far.
        return FAILED(hr) && m_renderer.Properties()[RUN_OPENCL] ? PIXORA_E_OPENCL : hr;
    });
}

RenderRequest CImage::HostRequest(const ROI& region) const {
    RenderRequest request{.region = region,
                          .tasks = m_ptrTaskInfos,
                          .infoTasks = m_infoTasks,
                          .bCaches = true,
                          .bHostList = true,
                          .pCancelled = &m_bCancelled};
    // An information task that a host has pushed would measure this region and overwrite the record that all
    // buffers share. A pushed detection has nobody to answer.
    std::erase_if(request.tasks, [](const auto& task) { return task->bInfoTask || IsDetection(*task); });
    return request;
}

}  // namespace pixora
