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

    // The mask is no longer the one that was drawn last.
    virtual bool IsChanged(int32_t nMaskID) const = 0;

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

// The same masks, none of them changed since it was drawn.
bool HaveSameMasks(const CBaseMaskSettingArray& a, const CBaseMaskSettingArray& b, const MaskData* pMaskData);

template <class Engine, class Setting, class Data = void>
class MaskedEffectTask : public EffectTask<Engine, Setting, Data, MaskTaskData> {
public:
    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const override {
        return HaveSameMasks(this->Cast(a), this->Cast(b), this->m_pServices->pMaskData) && a.IsEqual(&b);
    }

private:
    HRESULT m_fnPrepareTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, const PixelBuffer& input,
                            const PooledData&, std::unique_ptr<BaseTaskData>& taskData) const override {
        auto masks = std::make_unique<MaskTaskData>();
        CHECK_HR(PrepareMasks(sourceInfo, this->Cast(task), input, this->m_pServices->pMaskData, *masks));
        taskData = std::move(masks);
        return S_OK;
    }
};

}  // namespace pixora
