#pragma once

#include <optional>

#include "face/face_cache.h"
#include "face/face_mapping.h"
#include "pipeline/block_plan.h"
#include "pipeline/renderer.h"

namespace pixora {

class CFaceBeautifyROIInformation;

// Face tasks run once and then leave the task list.
bool IsFaceTaskInfo(const CBaseTaskInfo& task);

// What one render does for the faces, in the order of the render. Their tasks work on the unedited picture,
// face by face and into the face cache, through which the blocks then read.
class CFaceBeautifyTasks {
public:
    CFaceBeautifyTasks(const RenderRequest& request, SourceInfo& source, ImageServices& services,
                       CTaskProcessorFactory& factory)
        : m_request(request), m_source(source), m_kept(services.buffer), m_factory(factory) {}

    // Off, the buffer keeps no masks of faces from one render to the next.
    static void SetCacheDataEnable(ImageServices& services, bool bEnable);

    // Takes the face tasks out of the render's list and moves the points as they will, which needs no pixel.
    // E_FAIL for a face without points, PIXORA_E_FACE_GEOMETRY for points that its tasks cannot work with.
    HRESULT Plan(TaskList& tasks);

    // The request as the information image gets it: skin is measured only if some eye bag is to be removed.
    RenderRequest ForInformation() const;

    // Behind the front steps: brings the cache up to date if the plan reads any of it, and lets it do so.
    HRESULT Run(RenderPlan& plan, const BlockPlanner& planner, const TaskRunner& runner);

    // Behind Run; null where no face moves a dab.
    std::shared_ptr<const MaskMapping> GetMaskMapping() const;

    // The render has succeeded.
    void KeepFinalPoints();

private:
    struct SmallRender;

    TaskList SplitFaceTaskInfo(TaskList& tasks);
    void SplitWRTaskInfo(TaskList& tasks);
    HRESULT PlanFace(int32_t nFaceID, const TaskList& faceTasks, const CFaceBeautifyROIInformation& areas);
    HRESULT MovePoints(TaskID eTaskID, const SingleFaceSetting& face,
                       const CFaceBeautifyROIInformation& areas);
    void AddPatches();
    HRESULT RunAllWRTask(const SmallRender& small, const std::vector<MVRECT>& reverted) const;
    HRESULT RunFBTasks(const SmallRender& small);

    const RenderRequest& m_request;
    SourceInfo& m_source;
    Kept& m_kept;
    CTaskProcessorFactory& m_factory;

    FaceRecipe m_recipe;
    FaceWarps m_warps;
    PlannedTasks m_applyPatches;
    std::optional<FaceFeaturePointsMap> m_workPoints;  // none: the list holds no face task
};

}  // namespace pixora
