// Tasks that work through masks. Before a block runs, the masks that its setting names are drawn for it.
#pragma once

#include <array>
#include <map>
#include <vector>

#include "platform/pages.h"
#include "tasks/effect_task.h"

namespace pixora {

// One mask as one block has it.
struct BlockMask {
    BufferData mask;  // looks at `pages`
    platform::Pages pages;
    MVRECT rectDrawn;          // the part of the picture that it was drawn for
    bool bFull = false;        // started full, and strokes take it away
    bool bDirty = true;        // has to be drawn again
    int32_t nPointsDrawn = 0;  // of a brush, whose later points are added to what is there
};

// What a mask is drawn for.
struct MaskCall {
    const SourceInfo& source;
    const CBaseTaskInfo& task;
    const PixelBuffer& input;
    int32_t nMaskID;
};

// Knows the masks of one kind and draws them.
class MaskMaker {
public:
    virtual ~MaskMaker() = default;

    // Changes with what would be drawn.
    virtual Revision RevisionOf(int32_t nMaskID) const = 0;

    // Where the mask starts full instead of empty. E_INVALIDARG: there is no such mask.
    virtual HRESULT StartsFull(int32_t nMaskID, bool& bFull) const = 0;

    // Draws into the samples of block.mask. S_FALSE: there is nothing to draw, and the mask becomes empty.
    virtual HRESULT Draw(const MaskCall& call, BlockMask& block) const = 0;
};

// The masks of an image.
struct MaskData {
    std::array<std::map<pairMaskID, BlockMask>, 8> m_mapMasks;  // for each block
    std::map<int32_t, const MaskMaker*> makers;                 // for each MaskType
};

struct MaskTaskData : BaseTaskData {
    std::vector<BufferData> masks;  // those of the setting, in its order; without samples where there is none
};

// Draws what is dirty of the setting's masks and gathers them all.
HRESULT PrepareMasks(const SourceInfo& source, const CBaseMaskSettingArray& setting, const PixelBuffer& input,
                     MaskData* pMaskData, MaskTaskData& taskData);

bool NameSameMasks(const CBaseMaskSettingArray& a, const CBaseMaskSettingArray& b);
Revision NewestMaskRevision(const CBaseMaskSettingArray& setting, const MaskData& maskData);

// Task data of its own derives from MaskTaskData; the masks are in it when Prepare is called.
template <class Engine, class Setting, class Data = void, class TaskData = MaskTaskData>
class MaskedEffectTask : public EffectTask<Engine, Setting, Data, TaskData> {
    using Base = EffectTask<Engine, Setting, Data, TaskData>;

public:
    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const override {
        return NameSameMasks(this->Cast(a), this->Cast(b)) && a.IsEqual(&b);
    }

private:
    MaskData* masks() const { return this->services().buffer.template Find<MaskData>(); }

    Revision FamilyRevision(const SourceInfo&, const Setting& setting) const final {
        return masks() ? NewestMaskRevision(setting, *masks()) : 0;
    }
    HRESULT PrepareFamily(const typename Base::PrepareCall& call) const final {
        return PrepareMasks(call.source, call.setting, call.in, masks(), call.taskData);
    }
};

}  // namespace pixora
