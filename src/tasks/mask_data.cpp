#include "tasks/mask_data.h"

#include "runtime/check.h"
#include "runtime/rect.h"
#include "runtime/task_names.h"

namespace pixora {
namespace {

// Keeps memory of the right size, with whatever it holds.
HRESULT Reset(const MaskFormat& format, const MVRECT& rect, BlockMask& slot) {
    DbgLog("[m_fnPrepare%sMask] Reset Mask", format.szName);
    BufferData mask;
    mask.nWidth = rect.Width();
    mask.nHeight = rect.Height();
    mask.ePixelFormat = format.ePixelFormat;
    mask.nChannelBoundary = format.nMaximum;
    mask.nStride = (mask.nWidth + 3) / 4 * 4 * PixelLayoutOf(format.ePixelFormat).BytesPerPixel();
    const size_t bytes = static_cast<size_t>(mask.nStride) * mask.nHeight;

    slot = {.pages = slot.pages.Size() == bytes ? std::move(slot.pages) : platform::Pages()};
    if (!slot.pages) slot.pages = platform::Pages::Scratch(bytes);
    mask.pBuffer = slot.pages.Data<uint8_t>();
    CHECK_ALLOC(mask.pBuffer);
    slot.mask = mask;
    slot.rect = rect;
    return S_OK;
}

HRESULT PrepareMask(const MaskMaker& maker, const SourceInfo& source, const MaskName& name,
                    const PixelBuffer& input, BlockMask& slot) {
    const MaskFormat format = maker.Format();
    DbgLog("[m_fnPrepare%sMask] MaskID: (%d)", format.szName, name.nMaskID);
    const Revision revision = maker.GetRevision(name);
    const bool bCovers = slot.revision != 0 && Contains(slot.rect, source.rectInput);
    if (bCovers && slot.revision == revision) return S_OK;

    if (!bCovers || !maker.CanDrawOn(name, slot, slot.rect == source.rectInput)) {
        CHECK_HR(Reset(format, source.rectInput, slot));
    }
    MVRECT rectChanged = RelativeTo(slot.rect, slot.rect);
    CHECK_HR(maker.Draw({source, name, slot.rect == source.rectInput ? &input : nullptr}, slot, rectChanged));
    CHECK_HR(slot.cover.Update(slot.mask, rectChanged));
    slot.revision = revision;
    return S_OK;
}

}  // namespace

const MaskMaker* MaskData::FindMaker(int32_t eType) const {
    const auto found = makers.find(eType);
    return found == makers.end() ? nullptr : found->second;
}

Revision MaskData::GetRevision(const CBaseTaskInfo& task) const {
    Revision newest = 0;
    for (const MaskName& name : MasksOf(task)) {
        if (const MaskMaker* pMaker = FindMaker(name.eType))
            newest = std::max(newest, pMaker->GetRevision(name));
    }
    return newest;
}

HRESULT MaskData::Check(const CBaseTaskInfo& task, const TaskList& tasks) const {
    for (const MaskName& name : MasksOf(task)) {
        const MaskMaker* pMaker = FindMaker(name.eType);
        if (!pMaker) {
            DbgLog("[Mask] %s (task %d) wants a mask; the type (%d) of the one it names is no MaskType.",
                   GetTaskName(task.eTaskID).c_str(), task.eTaskID, name.eType);
            return E_NOTIMPL;
        }
        if (!pMaker->Knows(name, tasks)) {
            DbgLog(
                "[Mask] %s (task %d) names %s mask (%d), which is not there. Send it with "
                "Image_AddEffectInfo, a brush with its BrushMaskInfo; also again, after a render whose tasks "
                "left it out.",
                GetTaskName(task.eTaskID).c_str(), task.eTaskID, pMaker->Format().szName, name.nMaskID);
            return E_INVALIDARG;
        }
    }
    return S_OK;
}

HRESULT MaskData::PrepareMasks(const SourceInfo& source, const CBaseTaskInfo& task, const PixelBuffer& input,
                               std::vector<MaskView>& masks) {
    masks.clear();
    for (const MaskName& name : MasksOf(task)) {
        const MaskMaker* pMaker = FindMaker(name.eType);
        if (!pMaker) return E_NOTIMPL;
        BlockMask& slot = m_mapMasks[source.nBlockIndex][name];
        CHECK_HR(PrepareMask(*pMaker, source, name, input, slot));
        masks.push_back(MaskView(slot.mask, &slot.cover).Sub(RelativeTo(source.rectInput, slot.rect)));
    }
    return S_OK;
}

void MaskData::ReleaseOutdated() {
    for (auto& slots : m_mapMasks) {
        std::erase_if(slots, [this](const auto& entry) {
            const auto& [name, slot] = entry;
            const MaskMaker& maker = *FindMaker(name.eType);
            return slot.revision != maker.GetRevision(name) && !maker.CanDrawOn(name, slot, true);
        });
    }
}

}  // namespace pixora
