/*
 * Finds out whether a render differs from the last full one only by added brush dabs, and if so
 * which rectangle needs drawing again. RecipeOf writes down tasks, masks and output format;
 * HasOnlyMoreDabs compares that with the kept recipe. FindSubRegion then follows the boxes of the
 * new dabs through the block tasks in their order. Without a value the whole region must be
 * rendered.
 */
#include "pipeline/fast_mask.h"

#include "masks/brush_strokes.h"
#include "pipeline/render_plan.h"
#include "runtime/rect.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

// Answers are about the whole region. Maps of pixels stay as the last full render left them.
bool AsksWholeRegion(const CBaseTaskInfo& task) {
    return IsOneShot(task) && task.eTaskID != TASK_OUTPUT_BUFFER && MapCacheOf(task.eTaskID) == NO_CACHE;
}

// Where a change of the task's input shows in its output. None for a task that moves pixels.
std::optional<MVRECT> Spread(const PlannedTask& task, const SourceInfo& source, const MVRECT& changed) {
    if (changed.IsEmpty()) return changed;
    if (task.processor->Kind().bMovesPixels) return {};
    const MVRECT picture = source.picture.Rect();
    // With an overlap of 3, a change in columns 100 to 110 can show in columns 97 to 113.
    const MVRECT spread = GrowWithin(changed, task.processor->GetOverlapSize(source, *task.setting), picture);
    if (task.processor->IsInPlace()) return spread;
    const MVRECT read = Intersection(task.processor->GetSourceROI(source, *task.setting, changed), picture);
    // A task that reads some other area than the grown one gives no answer, and the whole region
    // is drawn.
    return read == spread ? std::optional(spread) : std::nullopt;
}

}  // namespace

FastMask::FastMask(ImageServices& services, CTaskProcessorFactory& factory)
    : m_factory(factory),
      m_masks(services.buffer.Get<MaskData>()),
      m_brushes(services.buffer.Get<CBrushInfoContainer>()) {}

FastMask::Recipe FastMask::RecipeOf(const RenderPlan& plan, const SourceInfo& source) const {
    Recipe recipe{{}, {}, plan.rectSource, plan.output.ePixelFormat, plan.output.eColorSpace};
    for (const auto& setting : plan.tasks) {
        const CBaseTaskProcessor* processor = m_factory.GetTaskProcesor(*setting);
        // One-shot tasks and brush strokes would make the lists differ; new dabs are counted under
        // their masks instead.
        if (!processor || IsOneShot(*setting) || setting->eTaskID == TASK_CREATE_BRUSH) continue;
        const auto* masked = dynamic_cast<const ReadsMasks*>(processor);
        // A revision that included the masks would change with each dab and hide that all else is
        // equal.
        recipe.tasks.push_back({setting, processor,
                                masked ? masked->GetRevisionBesideMasks(source, *setting)
                                       : processor->GetRevision(source, *setting)});
        if (!masked) continue;
        for (const MaskName& name : MasksOf(*setting)) {
            if (name.eType == MASK_TYPE_BRUSH) {
                const BrushInfo& brush = m_brushes.GetBrushInfo(name.nMaskID);
                // Start and number of dabs are kept apart, so a stroke that grew can be told from
                // a new one.
                recipe.masks[name] = {brush.started, brush.vecPoints.size()};
            } else if (const MaskMaker* pMaker = m_masks.FindMaker(name.eType)) {
                recipe.masks[name] = {pMaker->GetRevision(name)};
            }
        }
    }
    return recipe;
}

bool FastMask::HasOnlyMoreDabs(const Recipe& now) const {
    const Recipe& then = *m_recipe;
    bool bMoreDabs = false;
    const auto isSameMask = [&](const auto& a, const auto& b) {
        bMoreDabs |= a.second.nDabs < b.second.nDabs;
        return a.first == b.first && a.second.revision == b.second.revision;
    };
    // bMoreDabs has to stay last, because the comparison of the masks before it sets it.
    return then.rect == now.rect && then.ePixelFormat == now.ePixelFormat &&
           then.eColorSpace == now.eColorSpace && AreSameTasks(then.tasks, now.tasks) &&
           std::ranges::equal(then.masks, now.masks, isSameMask) && bMoreDabs;
}

std::optional<MVRECT> FastMask::FindSubRegion(const RenderPlan& plan, const SourceInfo& source) const {
    const auto needsWhole = [](const PlannedTask& task) { return task.processor->Kind().bWholeRegion; };
    // The test for a recipe comes first, as HasOnlyMoreDabs reads it unchecked.
    if (!m_recipe ||
        std::ranges::any_of(plan.tasks, [](const auto& task) { return AsksWholeRegion(*task); }) ||
        std::ranges::any_of(plan.blockTasks, needsWhole) || !HasOnlyMoreDabs(RecipeOf(plan, source)))
        return {};

    // Carried from task to task: each one adds its own new dabs to what the tasks before it
    // changed, then spreads the sum.
    MVRECT changed;
    for (const PlannedTask& task : plan.blockTasks) {
        if (dynamic_cast<const ReadsMasks*>(task.processor)) {
            for (const MaskName& name : MasksOf(*task.setting)) {
                if (name.eType != MASK_TYPE_BRUSH) continue;
                const std::span dabs(m_brushes.GetBrushInfo(name.nMaskID).vecPoints);
                // If 40 dabs were drawn and there are 55 now, these are the last 15.
                const auto added = dabs.subspan(m_recipe->masks.at(name).nDabs);
                changed = Union(changed, BoxOfDabs(added, source.picture.Rect()));
            }
        }
        const std::optional<MVRECT> spread = Spread(task, source, changed);
        if (!spread) return {};
        changed = *spread;
    }
    // May be empty, which means that nothing has to be drawn, not that everything has.
    return Intersection(changed, plan.rectSource);
}

}  // namespace pixora
