#pragma once

#include <map>
#include <optional>

#include "pipeline/rendered_picture.h"
#include "tasks/mask_data.h"
#include "tasks/planned_task.h"
#include "tasks/task_table.h"

namespace pixora {

class CBrushInfoContainer;
struct RenderPlan;

// While the host paints, a render makes only the box around the new dabs, in the picture that the last one
// has left. That changes its time and never its bytes, so the picture is kept with all that made it.
class FastMask {
public:
    // What a picture is made from.
    struct Recipe {
        struct Mask {
            Revision revision = 0;  // of a brush: without the dabs that were added since it started
            size_t nDabs = 0;
        };

        PlannedTasks tasks;  // their revisions leave out the masks
        std::map<MaskName, Mask> masks;
        MVRECT rect;
        PixelFormat ePixelFormat = PF_BGRA32;
        ColorSpace eColorSpace = SRGB_SPACE;
    };

    FastMask(ImageServices& services, CTaskProcessorFactory& factory);

    // With the revisions as they are now.
    Recipe RecipeOf(const RenderPlan& plan, const SourceInfo& source) const;

    // What has to be rendered to bring the picture up to date, which may be nothing. None: a full render.
    std::optional<MVRECT> FindSubRegion(const RenderPlan& plan, const SourceInfo& source) const;

    // For a sub-region, which spoils nothing when it fails: the next one holds it.
    const RenderedPicture& Picture() const { return m_picture; }

    // For a full render. The picture counts again once its recipe is kept.
    RenderedPicture& BeginPicture() {
        m_recipe.reset();
        return m_picture;
    }
    void Keep(Recipe recipe) { m_recipe = std::move(recipe); }

    // Gives its memory back.
    void Release() { BeginPicture() = {}; }

private:
    bool HasOnlyMoreDabs(const Recipe& now) const;

    CTaskProcessorFactory& m_factory;
    const MaskData& m_masks;
    const CBrushInfoContainer& m_brushes;
    RenderedPicture m_picture;
    std::optional<Recipe> m_recipe;
};

}  // namespace pixora
