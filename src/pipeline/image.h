#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "pipeline/image_property.h"
#include "pipeline/renderer.h"
#include "pipeline/working_picture.h"
#include "runtime/sync.h"
#include "tasks/task_manager.h"

namespace pixora {

// One buffer of a picture with its edits. All calls wait for a running render, except those for cancelling.
// Once the buffer is closed, those that need its pixels or edits answer E_INVALIDARG.
class CImage : private CTaskManager {
public:
    // The buffer is fRatio of the size of the host's picture.
    CImage(const ImageProperty& property, WorkingPicture picture, float fRatio, Kept& keptByPicture,
           InformationImage& information);
    CImage(const CImage&) = delete;
    CImage& operator=(const CImage&) = delete;

    // ---- Edits ----

    // Adds what one record of the host means. The settings are new; their coordinates are brought to the size
    // of this buffer. The information tasks run on the information image, before each render.
    HRESULT PushTasks(const TaskList& tasks, const TaskList& infoTasks);

    // As CTaskManager.
    HRESULT PopTask(std::shared_ptr<CBaseTaskInfo>& ptrTask);
    HRESULT GetTask(uint32_t index, std::shared_ptr<CBaseTaskInfo>& ptrTask);
    HRESULT EraseTask(uint32_t beginIndex, uint32_t endIndex);
    HRESULT ClearTask();

    HRESULT ApplyProperty(const PropertyBlock& values);
    HRESULT ReleaseTaskProcessors();

    // Brush points or a selection, for this buffer alone.
    HRESULT AddEffectInfo(const EffectInfo& effectInfo);

    // Larger regions are cut into blocks.
    void SetPixelsPerBlock(int64_t nPixels);

    // Behind this call nobody reads the host's pixels any more, whoever still has the object.
    void Close();

    // ---- Renders ----

    HRESULT StartRunAllTask();   // takes a cancel back
    HRESULT CancelRunAllTask();  // stops a running render before its next task, and all later ones

    // Renders a region into the output of the task list. Queries, the output among them, and detections then
    // leave the list, unless the call was refused: E_INVALIDARG, E_NOTIMPL and nothing written. Face tasks
    // leave it in any case.
    HRESULT RunAllTask(const ROI& region);

    // For all else that is done with the buffer: answers work(renderer, request) under its lock. The request
    // is that of a render of the edits as they stand; work may change it and render it.
    template <class Work>
    HRESULT WithRenderer(Work work) {
        return WhileOpen([&] { return work(m_renderer, HostRequest({})); });
    }

    // Keeps all other threads waiting. Several buffers are held only under the engine object's lock.
    std::unique_lock<CriticalSectionObj> Hold() { return std::unique_lock(m_lock); }

private:
    template <class Work>
    HRESULT WhileOpen(Work work) {
        const std::lock_guard lock(m_lock);
        return m_bClosed ? E_INVALIDARG : work();
    }
    RenderRequest HostRequest(const ROI& region) const;

    CriticalSectionObj m_lock;  // held by renders and by all that changes what they read
    bool m_bClosed = false;
    std::atomic<bool> m_bCancelled{false};

    const WorkingPicture m_picture;
    Renderer m_renderer;
    TaskList m_infoTasks;
};

}  // namespace pixora
