// Rows that neighbouring blocks share.
//
// A task with a wide margin, such as that of light, reads rows far above and below its block. So the inputs
// of two blocks overlap there, and the tasks in front would make those rows twice: nearly the whole picture,
// if it is large. One group of the plan can therefore be the sharing group, and this rule holds:
//
//   The blocks run one after another, from top to bottom. In front of the sharing group, a block makes of
//   that group's input only the rows that the block above has not made, and leaves room above them. At the
//   group it puts the rows from above there, and keeps those that the block below needs. From there on, all
//   is as if nothing was shared.
//
// The plan, the memory of the blocks and their run ask the functions below, and none of them counts rows
// itself.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "pipeline/render_plan.h"

namespace pixora {

// The group that spares the tasks in front of it most; 0 if none does.
size_t FindSharingGroup(std::span<const TaskGroup> groups);

// For each block, the rows of the sharing group's input that the tasks in front have to make.
std::vector<MVRECT> RowsToMake(const RenderPlan& plan);

// How many rows a buffer of this group leaves free above its rectangle.
int32_t RoomAbove(const RenderPlan& plan, size_t group, size_t block);

// What one block hands down to the next.
class RowHandover {
public:
    explicit RowHandover(const RenderPlan& plan) : m_plan(plan) {}

    // In front of each group. `rect` is what the buffer shows, and both grow at the sharing group.
    HRESULT Complete(size_t group, size_t block, PixelBuffer& buffer, MVRECT& rect);

private:
    const RenderPlan& m_plan;
    OwnedPixelBuffer m_rows;
};

}  // namespace pixora
