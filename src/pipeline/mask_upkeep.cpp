/*
 * Carries the masks of one buffer through a render: adds the brush task, checks the plan, forgets
 * records, feeds the mask makers and empties slots. The methods share the brush container and the
 * MaskData of the buffer's services, so a change made by one is seen by the next. Two things last
 * from render to render: the masks that the host's list named, and the tasks that lay in front of
 * the brush task with their revisions. Update runs before BeginFullRender, which compares those
 * revisions to decide whether the colours that dabs have seen still count.
 */
#include "pipeline/mask_upkeep.h"

#include "masks/brush.h"
#include "masks/brush_strokes.h"
#include "pipeline/all_masks.h"
#include "pipeline/render_plan.h"
#include "pipeline/renderer.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

// A null processor makes the cast yield null, so the answer is false before IsNoEffect would be
// called on it.
bool NeedsMasks(const CBaseTaskProcessor* processor, const CBaseTaskInfo& task) {
    return dynamic_cast<const ReadsMasks*>(processor) && !processor->IsNoEffect(task);
}

}  // namespace

MaskSet NamedMasks(const RenderRequest& request) {
    MaskSet named;
    for (const TaskList* tasks : {&request.tasks, &request.infoTasks}) {
        for (const auto& task : *tasks) {
            for (const MaskName& name : MasksOf(*task)) named.emplace(name.eType, name.nMaskID);
        }
    }
    return named;
}

MaskUpkeep::MaskUpkeep(ImageServices& services, CTaskProcessorFactory& factory)
    : m_services(services),
      m_factory(factory),
      m_brushes(services.buffer.Get<CBrushInfoContainer>()),
      m_data(services.buffer.Get<MaskData>()) {
    for (const MaskKind& kind : AllMaskKinds()) {
        // Kinds without a maker get no entry, so Update and BeginFullRender can call each pointer
        // in the map without a check.
        if (kind.maker) m_data.makers[kind.eType] = &kind.maker(services.buffer);
    }
}

TaskList MaskUpkeep::WithBrushTask(TaskList tasks) const {
    // A set, so that a mask read by several tasks is added once: readers of brushes 1, 1 and 2
    // give a task with masks 1 and 2.
    std::set<int32_t> colourAware;
    for (const auto& task : tasks) {
        for (const MaskName& name : MasksOf(*task)) {
            if (name.eType == MASK_TYPE_BRUSH && m_brushes.GetBrushInfo(name.nMaskID).nColourAwareEnd > 0 &&
                NeedsMasks(m_factory.GetTaskProcesor(*task), *task))
                colourAware.insert(name.nMaskID);
        }
    }
    if (colourAware.empty()) return tasks;
    const auto createBrush = std::make_shared<CCreateBrushSetting>();
    for (const int32_t nMaskID : colourAware) createBrush->AddMask({MASK_TYPE_BRUSH, nMaskID});
    tasks.push_back(createBrush);
    return tasks;
}

HRESULT MaskUpkeep::Check(const RenderPlan& plan) const {
    for (const PlannedTask& task : plan.blockTasks) {
        if (NeedsMasks(task.processor, *task.setting)) CHECK_HR(m_data.Check(*task.setting, plan.tasks));
    }
    return S_OK;
}

// Compares with the previous list only. With brush 1 and gradient 1 named before and brush 1 now,
// gradient 1 goes; a mask that no list has named yet is not touched and can wait for its task.
void MaskUpkeep::ForgetUnnamed(const RenderRequest& request) {
    MaskSet named = NamedMasks(request);
    for (const MaskRef& mask : m_named) {
        const MaskKind* pKind = FindMaskKind(mask.nMaskType);
        if (named.contains(mask) || !pKind || pKind->eHome == RecordHome::Picture) continue;
        pKind->store(m_services.buffer).Forget(mask.nMaskID);
    }
    // Comes last, because the loop still reads the old set.
    m_named = std::move(named);
}

MaskMappings MaskUpkeep::Update(const RenderPlan& plan, const SourceInfo& source,
                                std::shared_ptr<const MaskMapping> pFaces) {
    // A side render without masks may have another source, and leaves the mappings of the host's list alone.
    const auto namesMasks = [](const PlannedTask& task) { return !MasksOf(*task.setting).empty(); };
    if (!source.render.bHostList && std::ranges::none_of(plan.blockTasks, namesMasks)) return {};

    MaskRender render{source, m_services};
    if (pFaces) render.mappings.push_back(std::move(pFaces));
    for (const PlannedTask& task : plan.blockTasks) {
        if (const auto* mover = dynamic_cast<const MovesMasks*>(task.processor)) {
            if (auto mapping = mover->GetMaskMapping(*task.setting, source))
                render.mappings.push_back(mapping);
        }
    }
    // The last task that pastes spots wins, so one in blockTasks takes precedence over one in
    // underFaces.
    for (const PlannedTasks* tasks : {&plan.underFaces, &plan.blockTasks}) {
        for (const PlannedTask& task : *tasks) {
            const auto* const spots = dynamic_cast<const PastesSpots*>(task.processor);
            if (!spots) continue;
            render.pSpots = spots;
            render.spotsRevision = task.processor->GetRevision(source, *task.setting);
        }
    }
    // The makers run once mappings and spots are complete, since they get both through `render`.
    for (const auto& [eType, pMaker] : m_data.makers) pMaker->Update(render);
    return render.mappings;
}

void MaskUpkeep::BeginFullRender(const RenderPlan& plan, const SourceInfo& source, bool bTrustsSource) {
    // Must come before the comparison below: it may call ForgetPicture, and the empty
    // m_inFrontOfBrush then leads to ForgetColours.
    m_fnReleaseUnusedMasks(plan);
    for (const auto& [eType, pMaker] : m_data.makers) pMaker->BeginFullRender();

    const auto createBrush = std::ranges::find(plan.blockTasks, TASK_CREATE_BRUSH, &PlannedTask::ID);
    if (createBrush == plan.blockTasks.end()) return;
    // A copy, so the revisions filled in next do not touch the plan. The brush task itself is left
    // out, and changes behind it do not count.
    PlannedTasks inFront(plan.blockTasks.begin(), createBrush);
    for (PlannedTask& task : inFront) task.nRevision = task.processor->GetRevision(source, *task.setting);
    if (!bTrustsSource || !m_inFrontOfBrush || !AreSameTasks(*m_inFrontOfBrush, inFront))
        m_brushes.ForgetColours();
    m_inFrontOfBrush = std::move(inFront);
}

void MaskUpkeep::m_fnReleaseUnusedMasks(const RenderPlan& plan) {
    std::set<MaskName> named;
    for (const auto& task : plan.tasks) {
        for (MaskName& name : MasksOf(*task)) named.insert(std::move(name));
    }
    // The index is that of the block. If the last render had 4 blocks and this one has 2, slots 2
    // and 3 lose all their masks, even those still named.
    for (size_t block = 0; block < m_data.m_mapMasks.size(); ++block) {
        std::erase_if(m_data.m_mapMasks[block], [&](const auto& entry) {
            const MaskName& name = entry.first;
            if (block < plan.blocks.size() && named.contains(name)) return false;
            // An early task draws the colour-aware dabs, and a render from a snapshot behind it would leave
            // them out. Once the picture is forgotten, no such snapshot serves.
            if (name.eType == MASK_TYPE_BRUSH && m_brushes.GetBrushInfo(name.nMaskID).nColourAwareEnd > 0)
                ForgetPicture();
            return true;
        });
    }
}

}  // namespace pixora
