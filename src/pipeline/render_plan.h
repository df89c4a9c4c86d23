#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "pipeline/image_cache.h"
#include "pipeline/image_property.h"
#include "tasks/buffer_settings.h"
#include "tasks/finish_task.h"
#include "tasks/source_info.h"
#include "tasks/task_table.h"

namespace pixora {

struct PlannedTask {
    std::shared_ptr<CBaseTaskInfo> setting;
    const CBaseTaskProcessor* processor = nullptr;
};

// Tasks that run one after another in the same buffer, or a single one that needs a second buffer. The
// rectangles are those of each block, in the coordinates of the picture.
struct TaskGroup {
    std::vector<PlannedTask> tasks;
    bool bInPlace = true;
    std::vector<MVRECT> in;
    std::vector<MVRECT> out;
};

struct FinishStep {
    std::shared_ptr<CBaseTaskInfo> setting;
    const CFinishTaskProcessor* processor = nullptr;
    PicturePart part;
};

// All that a render decides before it begins. Its blocks only read it.
struct RenderPlan {
    MVRECT rectSource;  // the part of the picture that the blocks make
    MVRECT rectFront;   // what they read for it, with the margins of all tasks

    std::vector<PlannedTask> front;  // steps on the whole picture, before the blocks

    TaskList blockTasks;  // what the groups are made of
    std::vector<MVRECT> blocks;
    std::vector<TaskGroup> groups;

    // With a snapshot the blocks begin behind its task, with the kept picture of these rectangles.
    std::vector<MVRECT> snapshot;
    size_t nStartGroup = 0;
    size_t nStartIndex = 0;  // within the group

    std::vector<FinishStep> finish;  // crop and vignette
    PlannedTask histogram;           // of the finished picture; only with a crop or vignette

    COutputBufferSetting output;  // where the picture goes; without memory nobody wants it
    const CBaseTaskProcessor* outputProcessor = nullptr;
};

// Queries and detections answer once and then leave the task list. Outputs are queries.
bool IsOneShot(const CBaseTaskInfo& task);

// Makes the plan of one render. Only the image caches remember anything of it.
class RenderPlanner {
public:
    struct Image {
        const SourceInfo& source;
        CTaskProcessorFactory& factory;
        CImageCacheManager& imageCache;
        const PropertyBlock& properties;
        int64_t nPixelsPerBlock;
    };
    explicit RenderPlanner(const Image& image) : m_image(image), m_picture(image.source.source.Rect()) {}

    // All but what the groups say. E_INVALIDARG for a region that is no part of the picture and for an output
    // that does not fit it, E_NOTIMPL for an output in a format that renders do not write.
    HRESULT Plan(const ROI& region, TaskList tasks, RenderPlan& plan) const;

    // The groups, and where they begin if the image caches have a snapshot for them.
    HRESULT PlanGroups(RenderPlan& plan) const;

private:
    HRESULT m_fnCheckROIValid(const ROI& region) const;
    HRESULT m_fnUpdateInfo(ROI& region, TaskList& tasks) const;
    void m_fnPruneTaskList(TaskList& tasks) const;
    void m_fnSplitTaskList(const TaskList& tasks, RenderPlan& plan, TaskList& tail) const;
    HRESULT m_fnComputeSourceROI(const ROI& region, bool bCrop, MVRECT& rect) const;
    MVRECT m_fnExtendSourceRect(const TaskList& tasks, MVRECT rect) const;
    HRESULT PlanFinish(const ROI& region, const TaskList& tail, RenderPlan& plan) const;
    HRESULT CheckOutput(const RenderPlan& plan) const;
    int32_t m_fnComputeBlockCount(const MVRECT& rect, const TaskList& tasks) const;
    void PlanBlocks(int32_t count, RenderPlan& plan) const;
    void StartFromSnapshot(size_t start, RenderPlan& plan) const;
    void m_fnPrepareTaskGroup(RenderPlan& plan) const;
    void m_fnPrepareGroupROI(TaskGroup& group, const std::vector<MVRECT>& next) const;

    PlannedTask PlanTask(const std::shared_ptr<CBaseTaskInfo>& task) const {
        return {task, m_image.factory.GetTaskProcesor(*task)};
    }
    MVRECT Grow(const MVRECT& rect, int64_t margin) const;  // within the picture

    const Image m_image;
    const MVRECT m_picture;
};

}  // namespace pixora
