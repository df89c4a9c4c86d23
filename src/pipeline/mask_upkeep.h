#pragma once

#include <optional>
#include <set>

#include "tasks/mask_data.h"
#include "tasks/planned_task.h"
#include "tasks/task_table.h"

namespace pixora {

class CBrushInfoContainer;
struct RenderPlan;
struct RenderRequest;

using MaskSet = std::set<MaskRef>;

// By its tasks and its information tasks, also by those without an effect.
MaskSet NamedMasks(const RenderRequest& request);

// What a render does for the masks of a buffer, in the order of the render.
class MaskUpkeep {
public:
    MaskUpkeep(ImageServices& services, CTaskProcessorFactory& factory);

    // The tasks, and the one that draws colour-aware dabs where they need it.
    TaskList WithBrushTask(TaskList tasks) const;

    // Refuses a plan that needs a mask which is not there, as MaskData::Check does.
    HRESULT Check(const RenderPlan& plan) const;

    // For the host's list: a mask that it named the last time and names no longer is gone.
    void ForgetUnnamed(const RenderRequest& request);

    // Behind the front steps: brings what is drawn up to date. From here on the revisions hold.
    // `pFaces`, which may be null, comes before the mappings of the plan's tasks. Answers them all.
    MaskMappings Update(const RenderPlan& plan, const SourceInfo& source,
                        std::shared_ptr<const MaskMapping> pFaces);

    // The whole region is rendered, into the slots that stay. Without caches nothing tells that the source
    // still has the pixels of the last render.
    void BeginFullRender(const RenderPlan& plan, const SourceInfo& source, bool bTrustsSource);

    // The same tasks make another picture from now on.
    void ForgetPicture() { m_inFrontOfBrush.reset(); }

    const MaskSet& LastNamed() const { return m_named; }

    // While it lives, blocks draw into slots of their own, and those of the buffer stay as they are.
    class OwnSlots {
    public:
        explicit OwnSlots(MaskUpkeep& upkeep) : m_slots(upkeep.m_data.m_mapMasks) { m_slots.swap(m_aside); }
        ~OwnSlots() { m_slots.swap(m_aside); }
        OwnSlots(const OwnSlots&) = delete;

    private:
        MaskSlots& m_slots;
        MaskSlots m_aside;
    };

private:
    void m_fnReleaseUnusedMasks(const RenderPlan& plan);

    ImageServices& m_services;
    CTaskProcessorFactory& m_factory;
    CBrushInfoContainer& m_brushes;
    MaskData& m_data;
    MaskSet m_named;
    std::optional<PlannedTasks> m_inFrontOfBrush;  // made the picture that colour-aware dabs have seen
};

}  // namespace pixora
