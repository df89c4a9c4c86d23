#pragma once

#include "pixel/cubic_row.h"
#include "tasks/task_table.h"
#include "warp/warp_vector.h"

namespace pixora {

// Moves the pixels of a picture as a field tells. The field is stretched over the picture from corner to
// corner, so one serves all its sizes. Where either has a side of 1, nothing moves along that side.
class CWarpingHandler final : public CBaseEffect {
public:
    CWarpingHandler() : CBaseEffect(false) {}

    // What ApplyWarp reads for a part of the result. Its edges are multiples of 64, so that it stays the same
    // for most strokes.
    static MVRECT GetSourceROI(const ConstWarpVectorData& field, const MVRECT& picture,
                               const MVRECT& rectOutput);

    // The output shows rectROIOut of the result.
    HRESULT ApplyWarp(const PictureWindow& source, const PixelBuffer& output,
                      const ConstWarpVectorData& field, const MVRECT& rectROIOut) const;
};

TaskRows WarpApplyTasks();

}  // namespace pixora
