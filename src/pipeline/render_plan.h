#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "pipeline/image_cache.h"
#include "pipeline/image_property.h"
#include "tasks/buffer_settings.h"
#include "tasks/finish_task.h"
#include "tasks/planned_task.h"
#include "tasks/source_info.h"
#include "tasks/task_table.h"

namespace pixora {

class CFaceBeautifyCacheManager;

// Tasks that run one after another on the same rectangle, or a single one that reads more than it leaves: one
// with a margin, or one that needs a second buffer. The rectangles are those of each block, in the
// coordinates of the picture.
struct TaskGroup {
    PlannedTasks tasks;
    bool bInPlace = true;
    std::vector<MVRECT> in;
    std::vector<MVRECT> out;
    int32_t nBlockOverlap = 0;
};

struct FinishStep {
    std::shared_ptr<CBaseTaskInfo> setting;
    const CFinishTaskProcessor* processor = nullptr;
    PicturePart part;
};

// All that a render decides before it begins. Its blocks only read it.
struct RenderPlan {
    TaskList tasks;  // the whole list, sorted

    MVRECT rectSource;  // the part of the picture that the blocks make
    MVRECT rectFront;   // what they read for it, with the margins of all tasks
    const CFaceBeautifyCacheManager* pFaceCache = nullptr;  // what lies in it they read from there
    PlannedTasks underFaces;                                // have pasted their patches into it

    PlannedTasks front;  // steps on the whole picture, before the blocks
    PlannedTasks tail;   // and behind them

    PlannedTasks blockTasks;  // what the groups are made of
    MaskMappings mappings;    // how they move masks
    std::vector<MVRECT> blocks;
    std::vector<TaskGroup> groups;

    // In front of this group a block leaves out what the one above has made; shared_rows.h tells the rule. 0:
    // every block makes all that it needs.
    size_t nSharingGroup = 0;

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
bool IsDetection(const CBaseTaskInfo& task);

// The buffer that a plan is made for, and what decides with it.
struct PlannedImage {
    const SourceInfo& source;
    CTaskProcessorFactory& factory;
    CImageCacheManager& imageCache;
    const PropertyBlock& properties;
    int64_t nPixelsPerBlock = 0;  // for tests; 0: as many as suit the render
};

// Decides which part of the picture a render makes, and where it goes. How that part is cut is up to
// BlockPlanner.
class RenderPlanner {
public:
    explicit RenderPlanner(const PlannedImage& image)
        : m_image(image), m_picture(image.source.picture.Rect()) {}

    // The region and the output. E_INVALIDARG for a region that is no part of the picture and for an output
    // that does not fit it, E_NOTIMPL for an output in a format that renders do not write.
    HRESULT Plan(const ROI& region, TaskList tasks, RenderPlan& plan) const;

private:
    HRESULT m_fnCheckROIValid(const ROI& region) const;
    HRESULT m_fnUpdateInfo(ROI& region, const TaskList& tasks) const;
    void m_fnSplitTaskList(RenderPlan& plan, TaskList& tail) const;
    int32_t CropSlack() const;
    HRESULT m_fnComputeSourceROI(const ROI& region, bool bCrop, MVRECT& rect) const;
    HRESULT PlanFinish(const ROI& region, const TaskList& tail, RenderPlan& plan) const;
    HRESULT CheckCrop(const CropRegion& crop) const;
    HRESULT CheckOutput(const RenderPlan& plan) const;

    PlannedTask PlanTask(const std::shared_ptr<CBaseTaskInfo>& task) const {
        return {task, m_image.factory.GetTaskProcesor(*task)};
    }

    const PlannedImage m_image;
    const MVRECT m_picture;
};

}  // namespace pixora
