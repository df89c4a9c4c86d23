#pragma once

#include <map>
#include <vector>

#include "tasks/mask_maker.h"

namespace pixora {

// The masks of a buffer: who makes each kind, and what the blocks have drawn.
struct MaskData {
    std::map<int32_t, MaskMaker*> makers;  // by MaskType
    MaskSlots m_mapMasks;

    const MaskMaker* FindMaker(int32_t eType) const;

    // The newest of the masks that the task names.
    Revision GetRevision(const CBaseTaskInfo& task) const;

    // For a task of the list. E_NOTIMPL: it names a kind without masks, E_INVALIDARG: a mask that is not
    // there.
    HRESULT Check(const CBaseTaskInfo& task, const TaskList& tasks) const;

    // Gives the task's masks as they lie over its input, which shows source.rectInput. Draws only what the
    // block's slots lack.
    HRESULT PrepareMasks(const SourceInfo& source, const CBaseTaskInfo& task, const PixelBuffer& input,
                         std::vector<MaskView>& masks);

    // A render of a part of the region can add to the slots of the last full one: that had one block, and
    // nothing new looks at the picture under the whole slot.
    bool CanDrawOn() const;

    // Gives back the memory of slots that no render can use any more.
    void ReleaseOutdated();
};

}  // namespace pixora
