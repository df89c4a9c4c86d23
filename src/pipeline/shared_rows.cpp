#include "pipeline/shared_rows.h"

#include <algorithm>

#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/rect.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

// The top of the sharing group's input, which the block above has made too.
MVRECT RowsFromAbove(const RenderPlan& plan, size_t block) {
    if (plan.nSharingGroup == 0 || block == 0 || block >= plan.blocks.size()) return {};
    const std::vector<MVRECT>& in = plan.groups[plan.nSharingGroup].in;
    return Intersection(in[block - 1], in[block]);
}

// Such a task draws masks or keeps a picture for its block, and later groups read all of that. So it must not
// stand in front of the sharing group, where rows are missing.
bool KeepsForBlock(const PlannedTask& task) {
    return task.processor->Kind().bOnlyLooks || !MasksOf(*task.setting).empty();
}

// Each block must have rows from the one above, and below them some of its own.
bool CannotShare(const MVRECT& above, const MVRECT& below) {
    return above.left != below.left || above.right != below.right || above.top > below.top ||
           above.bottom <= below.top || above.bottom >= below.bottom;
}

}  // namespace

size_t FindSharingGroup(std::span<const TaskGroup> groups) {
    size_t best = 0, tasksInFront = 0, mostSaved = 0;
    for (size_t i = 0; i < groups.size(); ++i) {
        const TaskGroup& group = groups[i];
        const size_t saved = tasksInFront * group.nBlockOverlap;
        if (saved > mostSaved && std::ranges::adjacent_find(group.in, CannotShare) == group.in.end()) {
            mostSaved = saved;
            best = i;
        }
        if (std::ranges::any_of(group.tasks, KeepsForBlock)) break;
        tasksInFront += group.tasks.size();
    }
    return best;
}

std::vector<MVRECT> RowsToMake(const RenderPlan& plan) {
    std::vector<MVRECT> rows = plan.groups[plan.nSharingGroup].in;
    for (size_t i = 0; i < rows.size(); ++i) rows[i].top += RowsFromAbove(plan, i).Height();
    return rows;
}

int32_t RoomAbove(const RenderPlan& plan, size_t group, size_t block) {
    return group < plan.nSharingGroup ? RowsFromAbove(plan, block).Height() : 0;
}

HRESULT RowHandover::Complete(size_t group, size_t block, PixelBuffer& buffer, MVRECT& rect) {
    if (group == 0 || group != m_plan.nSharingGroup) return S_OK;
    if (const int32_t rows = RowsFromAbove(m_plan, block).Height()) {
        buffer.pBuffer -= static_cast<ptrdiff_t>(buffer.nStride) * rows;
        buffer.nHeight += rows;
        rect.top -= rows;
        CHECK_HR(CopyPlane<uint16_t>(m_rows.View(), buffer.Sub(m_rows.Rect()).View()));
        m_rows = {};
    }
    const MVRECT below = RowsFromAbove(m_plan, block + 1);
    if (below.IsEmpty()) return S_OK;
    CHECK_HR(CreateScratchBuffer(below.Width(), below.Height(), 4, m_rows));
    return CopyPlane<uint16_t>(buffer.Sub(RelativeTo(below, rect)).View(), m_rows.View());
}

}  // namespace pixora
