/*
 * Renders the face tasks of one request into a cache of pixels that the blocks later read in place
 * of the picture. Plan comes first: it takes the face tasks out of the list, splits them by face
 * and moves the feature points, collecting areas, tasks and warps in m_recipe and m_warps.
 * ForInformation then derives from that recipe which measurements are needed. Run hands over the
 * warps, has the cache say what is out of date, pastes patches there and renders the faces on top.
 * KeepFinalPoints closes a render that succeeded.
 */
#include "pipeline/face_run.h"

#include "face/face_areas.h"
#include "face/face_data_cache.h"
#include "pipeline/block_run.h"
#include "retouch/patches.h"
#include "runtime/guarded.h"
#include "runtime/rect.h"
#include "tasks/task_manager.h"
#include "tasks/task_role.h"

namespace pixora {
namespace {

// Throws std::bad_cast for a task without face settings, so call it for face tasks only.
FaceSetting& FacesOf(CBaseTaskInfo& task) {
    return dynamic_cast<FaceSetting&>(task);
}

// Null if the face has no such task.
const PlannedTask* FindTask(const PlannedFace& face, TaskID eTaskID) {
    // The pointer leads into face.tasks and holds only as long as that list is not added to.
    const auto found = std::ranges::find(face.tasks, eTaskID, &PlannedTask::ID);
    return found == face.tasks.end() ? nullptr : &*found;
}

// Moves a copy and swaps the pointer. Settings and planned faces that took the old pointer go on
// seeing the points as they were then.
template <class Warp>
void MoveFace(const Warp& warp, std::shared_ptr<const FaceFeaturePoints>& pPoints) {
    const auto pMoved = std::make_shared<FaceFeaturePoints>(*pPoints);
    warp.UpdateFeaturePoints(*pMoved);
    pPoints = pMoved;
}

}  // namespace

bool IsFaceTaskInfo(const CBaseTaskInfo& task) {
    return RoleOf(task.eTaskID) == TaskRole::Face;
}

void CFaceBeautifyTasks::SetCacheDataEnable(ImageServices& services, bool bEnable) {
    services.buffer.Get<CFaceDataCache>().SetEnable(bEnable);
}

// ---- Planning ----

HRESULT CFaceBeautifyTasks::Plan(TaskList& tasks) {
    const TaskList faceTasks = SplitFaceTaskInfo(tasks);
    // Faces of an earlier render can still be in the cache although this list has no face task.
    const bool bLeftOver = m_request.bThroughFaces && m_kept.Get<CFaceBeautifyCacheManager>().IsShown();
    m_source.render.bFaces = bLeftOver || !faceTasks.empty();
    // Only a render with faces pulls the patches out of the list; otherwise they stay there as
    // ordinary tasks.
    if (m_source.render.bFaces) SplitWRTaskInfo(tasks);
    if (faceTasks.empty()) return S_OK;

    DbgLog("[Face Beautify task discovered.]");
    m_recipe.eWorkColorSpace = m_factory.GetTaskProcesor(*faceTasks[0])->GetWorkColorSpace();
    for (const auto& task : faceTasks) CHECK_HR(FacesOf(*task).UpdateFaceInfo(*m_workPoints));
    // Measured once, before any face moves, so the areas do not depend on the order of the faces.
    const CFaceBeautifyROIInformation areas(*m_workPoints, m_source.picture.Rect());
    // One after the other, since each face works with points that the ones before it may have
    // moved. Moving swaps pointers inside the map and adds no entries, so the loop stays valid.
    for (const auto& face : *m_workPoints) CHECK_HR(PlanFace(face.first, faceTasks, areas));
    return S_OK;
}

// Answers sorted copies of those that have an effect, without their faces of amount 0.
TaskList CFaceBeautifyTasks::SplitFaceTaskInfo(TaskList& tasks) {
    TaskList faceTasks;
    for (const auto& task : tasks) {
        if (!m_request.bHostList || !IsFaceTaskInfo(*task)) continue;
        // A copy, made at the first face task even if that task turns out to have no effect.
        if (!m_workPoints) m_workPoints = m_kept.Get<CFeaturePointsAdjuster>().GetSrcFPtsMapRef();
        const CBaseTaskProcessor* const processor = m_factory.GetTaskProcesor(*task);
        if (!processor || processor->IsNoEffect(*task)) continue;
        // The caller's record stays unchanged; faces and version are altered in the copy only.
        CBaseTaskInfo& copy = *faceTasks.emplace_back(task->DeepCopy());
        FacesOf(copy).RemoveDisabledFaces();
        copy.eEffectVersion = processor->Row().nVersion;  // records of several versions share one measurement
    }
    // Drops every face task, including those skipped above, so none reaches the blocks.
    std::erase_if(tasks, [](const auto& task) { return IsFaceTaskInfo(*task); });
    SortTasks(faceTasks);
    return faceTasks;
}

// What is removed must be warped with its skin, so all spots and objects are pasted under the faces.
void CFaceBeautifyTasks::SplitWRTaskInfo(TaskList& tasks) {
    for (const TaskID eTaskID : {TASK_APPLY_SPOT, TASK_APPLY_OBJECT}) {
        std::shared_ptr<CBaseTaskInfo> task;
        if (FAILED(FindTaskById(eTaskID, tasks, task, true))) continue;
        const auto* const processor = m_factory.GetTaskProcesor(*task);
        if (processor) m_applyPatches.push_back({task, processor});
    }
}

HRESULT CFaceBeautifyTasks::PlanFace(int32_t nFaceID, const TaskList& faceTasks,
                                     const CFaceBeautifyROIInformation& areas) {
    // Takes the points before this face's own tasks move them, but after the moves of earlier
    // faces.
    PlannedFace face{.pPoints = m_workPoints->at(nFaceID)};
    for (const auto& task : faceTasks) {
        if (!FacesOf(*task).FindFaceSetting(nFaceID)) continue;
        const std::shared_ptr<CBaseTaskInfo> own = task->DeepCopy();
        FaceSetting& setting = FacesOf(*own);
        setting.KeepFaceOnly(nFaceID);
        // Repeated for each task, because the task before it may just have moved the points.
        CHECK_HR(setting.UpdateFaceInfo(*m_workPoints));
        CHECK_HR(MovePoints(own->eTaskID, *setting.FindFaceSetting(nFaceID), areas));
        face.tasks.push_back({own, m_factory.GetTaskProcesor(*own)});
    }
    // A face that no task names never enters the recipe.
    if (face.tasks.empty()) return S_OK;

    const MVRECT& warpArea = areas.GetWarpArea(nFaceID);
    face.area = areas.GetEyesArea(*face.pPoints, m_source.picture.Rect());
    if (FindTask(face, TASK_FACE_THINNING)) face.area = Union(face.area, warpArea);
    // Takes in the warp area even for a face without thinning, whose own area leaves it out.
    m_recipe.rect = Union(m_recipe.rect, Union(face.area, warpArea));
    m_recipe.faces[nFaceID] = std::move(face);
    return S_OK;
}

HRESULT CFaceBeautifyTasks::MovePoints(TaskID eTaskID, const SingleFaceSetting& face,
                                       const CFaceBeautifyROIInformation& areas) {
    // Moves nothing. A negative amount passes without a look at the points.
    if (eTaskID == TASK_EYE_BAG_REMOVAL)
        return face.nAmount < 0 || CEyeBagRemoval::IsPlausible(*face.pFaceFPts) ? S_OK
                                                                                : PIXORA_E_FACE_GEOMETRY;
    if (eTaskID == TASK_EYE_ENLARGE) {
        const EyeWarp warp(*face.pFaceFPts, face.nAmount);
        MoveFace(warp, m_workPoints->at(face.nFaceID));
        m_warps.push_back(warp);
        return S_OK;
    }
    if (eTaskID != TASK_FACE_THINNING) return E_NOTIMPL;

    // The area comes from the points as sent, the ellipse from the outline as earlier faces have left it.
    const MVRECT picture = m_source.picture.Rect();
    const FaceFeaturePointsMap& sent = m_kept.Get<CFeaturePointsAdjuster>().GetSrcFPtsMapRef();
    const std::optional<FaceZone> zone = FaceZone::Of(*face.pFaceFPts, picture);
    if (!zone || !FaceZone::Of(*sent.at(face.nFaceID), picture)) return PIXORA_E_FACE_GEOMETRY;
    const ThinningWarp warp{LiquifyFilter(*zone), face.nAmount};
    // A neighbour within reach is bent along, so its points must follow before its own turn comes.
    for (const int32_t nRelated : areas.GetRelatedFaces(face.nFaceID))
        MoveFace(warp, m_workPoints->at(nRelated));
    // Stored in the order in which the points were moved.
    m_warps.push_back(warp);
    return S_OK;
}

RenderRequest CFaceBeautifyTasks::ForInformation() const {
    RenderRequest request = m_request;
    // Requests for skin are taken out first and at most one is put back: three faces with eye bags
    // still lead to a single measurement. Needs the recipe, hence Plan before it.
    std::erase_if(request.infoTasks,
                  [](const auto& task) { return task->eTaskID == TASK_EYE_BAG_REMOVAL_INFO; });
    for (const auto& [nFaceID, face] : m_recipe.faces) {
        const PlannedTask* const pEyeBags = FindTask(face, TASK_EYE_BAG_REMOVAL);
        if (!pEyeBags) continue;
        request.infoTasks.push_back(std::make_shared<CInternalEyeBagRemovalInfoSetting>());
        request.infoTasks.back()->eEffectVersion = pEyeBags->setting->eEffectVersion;
        break;
    }
    return request;
}

// ---- Running ----

// Runs tasks on one rectangle, as its only block and into the cache. It has no front steps, and leaves
// snapshots, data caches and masks alone.
struct CFaceBeautifyTasks::SmallRender {
    const BlockPlanner& planner;
    const TaskRunner& runner;
    const CBaseTaskProcessor* outputProcessor;
    Kept& kept;
    SourceInfo source;

    // `pInput` is the cache, or null for the plain picture.
    HRESULT Run(const PlannedTasks& tasks, const MVRECT& rect,
                const CFaceBeautifyCacheManager* pInput) const {
        RenderPlan plan{.rectSource = rect, .pFaceCache = pInput, .blockTasks = tasks, .blocks = {rect}};
        CHECK_HR(planner.PlanGroups(plan, false));
        // The output is the cache's own memory for this rectangle, so nothing has to be copied
        // back.
        const PixelBuffer pixels = kept.Get<CFaceBeautifyCacheManager>().Pixels(rect);
        plan.outputProcessor = outputProcessor;
        plan.output.pBuffer = reinterpret_cast<uint8_t*>(pixels.pBuffer);
        plan.output.nWidth = pixels.nWidth;
        plan.output.nHeight = pixels.nHeight;
        // The cache counts its stride in 16-bit values, the output in bytes: 100 pixels of four
        // channels are 400 values and 800 bytes.
        plan.output.nStride = pixels.nStride * 2;
        plan.output.ePixelFormat = PF_BGRA64;
        plan.output.eColorSpace = ROMMRGB_SPACE;
        return BlockRun(plan, source, runner, kept.Get<CImageCacheManager>(), plan.output).Run(false);
    }
};

HRESULT CFaceBeautifyTasks::Run(RenderPlan& plan, const BlockPlanner& planner, const TaskRunner& runner) {
    auto& cache = m_kept.Get<CFaceBeautifyCacheManager>();
    plan.underFaces = m_applyPatches;
    // Such a render updates nothing and merely reads the faces that are already there.
    if (!m_request.bHostList) {
        if (m_source.render.bFaces) plan.pFaceCache = &cache;
        return S_OK;
    }
    // Done ahead of the early return below, so the mapping is current even if no face pixel is
    // needed.
    m_kept.Get<FaceMapper>().SetWarps(std::move(m_warps));
    // A key is a task and a face. Data stays only while the recipe still has that task for that
    // face.
    m_kept.Get<CFaceDataCache>().KeepOnly([&](const CFaceDataCache::Key& key) {
        const auto face = m_recipe.faces.find(key.second);
        return face != m_recipe.faces.end() && FindTask(face->second, key.first);
    });
    // Must come before the tests of m_recipe.rect, which it enlarges.
    AddPatches();
    if (m_recipe.rect.IsEmpty()) cache.Clear();
    if (Intersection(m_recipe.rect, plan.rectFront).IsEmpty()) {
        cache.PassOver();
        return S_OK;
    }

    SmallRender small{planner, runner, plan.outputProcessor, m_kept, m_source};
    // Changes the copy in SmallRender; m_source keeps its flags for the main render.
    small.source.render.bCaches = small.source.render.bHostList = false;
    const HRESULT hr = Guarded([&] { return RunFBTasks(small); });
    // The cache may be half drawn by now and must not pass for a finished one in the next render.
    if (FAILED(hr)) cache.Clear();
    plan.pFaceCache = &cache;
    return hr;
}

void CFaceBeautifyTasks::AddPatches() {
    if (m_applyPatches.empty()) return;
    const PatchStore& store = m_kept.Get<PatchStore>();
    for (const PatchLayer* layer : {&store.Spots(), &store.Objects()}) {
        for (const auto& patch : layer->Named()) {
            // The revision makes a patch with new content differ from the old one at the same
            // place.
            m_recipe.patches.push_back({patch->Rect(), patch->revision});
            m_recipe.rect = Union(m_recipe.rect, patch->Rect());
        }
    }
}

// Onto the plain picture, so a place that lies in two of the rectangles is not pasted twice.
HRESULT CFaceBeautifyTasks::RunAllWRTask(const SmallRender& small,
                                         const std::vector<MVRECT>& reverted) const {
    for (const MVRECT& rect : reverted) {
        MVRECT box;
        // One box around all patch parts in the rectangle, so each rectangle is rendered once at
        // most, with the gaps between patches included.
        for (const PastedPatch& patch : m_recipe.patches) box = Union(box, Intersection(patch.rect, rect));
        if (!box.IsEmpty()) CHECK_HR(small.Run(m_applyPatches, box, nullptr));
    }
    return S_OK;
}

HRESULT CFaceBeautifyTasks::RunFBTasks(const SmallRender& small) {
    for (auto& [nFaceID, face] : m_recipe.faces) {
        const PlannedTask* const pEyeBags = FindTask(face, TASK_EYE_BAG_REMOVAL);
        if (!pEyeBags) continue;
        const CBaseEffectData* const pEyeBagRemovalInfo =
            pEyeBags->processor->LinkedRecord(*pEyeBags->setting).data;
        CHECK_PTR(pEyeBagRemovalInfo);
        // Filled in before Prepare, which gets the recipe with the measured skin in it.
        face.skin = static_cast<const CEyeBagRemovalEffectData&>(*pEyeBagRemovalInfo).Of(nFaceID);
    }

    auto& cache = m_kept.Get<CFaceBeautifyCacheManager>();
    CFaceBeautifyCacheManager::Work work;
    CHECK_HR(cache.Prepare(m_source.picture, m_recipe, work));
    // Patches first, as the faces are then rendered from the cache that holds them.
    CHECK_HR(RunAllWRTask(small, work.reverted));
    DbgLog("Face Beautify work face number : %zu ", work.faces.size());
    for (const int32_t nFaceID : work.faces) {
        DbgLog("Face Beautify work mask ID %d start >> ", nFaceID);
        const PlannedFace& face = m_recipe.faces.at(nFaceID);
        CHECK_HR(small.Run(face.tasks, face.area, &cache));
        DbgLog("Face Beautify work mask ID %d end << ", nFaceID);
    }
    // Only reached if every face has succeeded. It moves the recipe away, so nothing may read
    // m_recipe afterwards.
    cache.Keep(std::move(m_recipe));
    return S_OK;
}

std::shared_ptr<const MaskMapping> CFaceBeautifyTasks::GetMaskMapping() const {
    return m_source.render.bFaces ? m_kept.Get<FaceMapper>().GetMaskMapping() : nullptr;
}

void CFaceBeautifyTasks::KeepFinalPoints() {
    // Moves the points out, so this is good for one call.
    if (m_workPoints) m_kept.Get<CFeaturePointsAdjuster>().SetWorkFeaturePoints(std::move(*m_workPoints));
}

}  // namespace pixora
