#pragma once

#include <cstdint>
#include <vector>

#include "pipeline/render_plan.h"

namespace pixora {

// Decides how the wanted part of a picture is cut: into blocks, whose tasks run in groups. Only the image
// caches remember anything of it.
class BlockPlanner {
public:
    explicit BlockPlanner(const PlannedImage& image)
        : m_image(image), m_picture(image.source.picture.Rect()) {}

    // Once the information is there: which tasks have an effect, what they read, and the blocks.
    void PlanTasks(RenderPlan& plan) const;

    // Once the front steps have run: the revisions and groups, and where these begin if there is a snapshot.
    HRESULT PlanGroups(RenderPlan& plan, bool bSnapshots) const;

private:
    void m_fnPruneTaskList(PlannedTasks& tasks) const;
    MVRECT m_fnExtendSourceRect(const PlannedTasks& tasks, MVRECT rect) const;
    int64_t PixelsPerBlock() const;
    int32_t m_fnComputeBlockCount(const RenderPlan& plan) const;
    void PlanBlocks(int32_t count, RenderPlan& plan) const;
    void m_fnPrepareTaskGroup(RenderPlan& plan) const;
    void m_fnPrepareGroupROI(size_t count, std::vector<MVRECT> wanted, RenderPlan& plan) const;
    bool MaySkipRows() const;
    void StartFromSnapshot(size_t start, RenderPlan& plan) const;
    MVRECT InputOf(const PlannedTask& task, const MVRECT& wanted) const;
    MVRECT GrowInPicture(const MVRECT& rect, int64_t margin) const;

    const PlannedImage m_image;
    const MVRECT m_picture;
};

}  // namespace pixora
