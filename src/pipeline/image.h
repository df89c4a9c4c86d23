#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "cache/data_cache.h"
#include "effects/detail/sharpness.h"
#include "pipeline/effect_data_pool.h"
#include "pipeline/image_cache.h"
#include "pipeline/image_property.h"
#include "pipeline/working_picture.h"
#include "tasks/buffer_settings.h"
#include "tasks/image_services.h"
#include "tasks/settings_of_host.h"
#include "tasks/source_info.h"
#include "tasks/task_manager.h"

namespace pixora {

struct RenderPlan;
class RenderPlanner;
class TaskRunner;

// One buffer of a picture with its edits, and what lasts from one render of it to the next. All calls wait
// for a running render, except those for cancelling.
class CImage : private CTaskManager {
public:
    // The buffer is fRatio of the size of the host's picture.
    CImage(const ImageProperty& property, WorkingPicture picture, float fRatio, CEffectDataContainer& pool);
    CImage(const CImage&) = delete;
    CImage& operator=(const CImage&) = delete;

    // ---- Edits ----

    // Adds what one record of the host means. The settings are new; their coordinates are brought to the size
    // of this buffer. The information tasks run on the information image, before each render.
    HRESULT PushTasks(const TaskList& tasks, const TaskList& infoTasks);

    // Replaces all edits by these, as they are.
    HRESULT SetTasks(TaskList tasks);

    // As CTaskManager. A setting that the host's record points into stays with the image.
    HRESULT PopTask(std::shared_ptr<CBaseTaskInfo>& ptrTask);
    HRESULT GetTask(uint32_t index, std::shared_ptr<CBaseTaskInfo>& ptrTask);
    HRESULT EraseTask(uint32_t beginIndex, uint32_t endIndex);
    HRESULT ClearTask();

    HRESULT ApplyProperty(const PropertyBlock& values);
    HRESULT ReleaseTaskProcessors();

    // Larger regions are cut into blocks.
    void SetPixelsPerBlock(int64_t nPixels);

    // ---- Renders ----

    HRESULT StartRunAllTask();   // takes a cancel back
    HRESULT CancelRunAllTask();  // stops a running render before its next task, and all later ones
    bool IsCancelled() const { return m_bCancelled; }

    // Runs the information tasks that this image needs; a failure stops the render.
    using PrepareRun = std::function<HRESULT(const TaskList& infoTasks)>;

    // Renders a region into the output of the task list. Queries, the output among them, and detections then
    // leave the list, unless the call was refused: E_INVALIDARG, E_NOTIMPL and nothing written.
    HRESULT RunAllTask(const ROI& region, const PrepareRun& prepareRun = {});

private:
    HRESULT Run(const RenderPlanner& planner, RenderPlan& plan, const PrepareRun& prepareRun);
    TaskList GetInfoTasks() const;
    void UpdateConditions(const TaskList& tasks);
    HRESULT m_fnGenerateEffectData(const TaskList& tasks, HRESULT& hrMissing);
    HRESULT MakePicture(const RenderPlan& plan, const TaskRunner& runner);
    HRESULT m_fnProcessBlock(const RenderPlan& plan, const TaskRunner& runner,
                             const COutputBufferSetting& output);
    HRESULT m_fnProcessTail(const RenderPlan& plan, const TaskRunner& runner, const HostRows& rendered);

    mutable std::mutex m_lock;  // held by renders and by all that changes what they read
    std::atomic<bool> m_bCancelled{false};

    const float m_fScale;  // pixels of the host's coordinates for each pixel here
    const WorkingPicture m_picture;
    SourceInfo m_SourceInfo;
    PropertyBlock m_nPropertyValues{};
    int64_t m_nPixelsPerBlock = 12'000'000;

    TaskList m_infoTasks;
    SettingsOfHost m_settingsOfHost;

    CEffectDataContainer& m_EffectDataPool;
    SharpnessInfoData m_sharpnessInfo;
    ImageServices m_services;
    CTaskProcessorFactory m_factory;
    CDataCacheManager m_DataCacheManager;
    CImageCacheManager m_ImageCacheManager;
    std::vector<int64_t> m_conditions;  // what the caches' pictures depend on beside the settings
};

}  // namespace pixora
