/*
 * Keeps the masks that each block has drawn from one render to the next, and redraws only what has
 * changed. Check draws nothing and answers whether every mask of a task has a maker that knows it.
 * PrepareMasks finds the block's slot for each mask and brings it up to date: MakeRoom provides
 * the samples, the maker draws, and the cover is refreshed. The views that it hands out point into
 * these slots, so ReleaseOutdated must not run while they are in use.
 */
#include "tasks/mask_data.h"

#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/rect.h"
#include "runtime/task_names.h"
#include "strategies/mask_plane.h"

namespace pixora {
namespace {

// Gives a slot of revision 0 any samples for the box. To another it adds what it lacks, with zeros.
HRESULT MakeRoom(const MaskFormat& format, MVRECT box, BlockMask& slot) {
    constexpr int32_t kSpare = 256;  // pixels, for the dabs that follow
    const bool bNew = slot.revision == 0;
    // An old mask with an empty cover holds only zeros, so its box is dropped instead of being
    // carried along.
    const MVRECT kept = bNew || slot.cover.IsEmpty() ? MVRECT{} : slot.box;
    if (!bNew) {
        if (Contains(slot.box, box) || box.IsEmpty()) return S_OK;
        // Samples from 300 to 500 and a box from 490 to 600 give 300 to 600, which grows to 44 to
        // 856 where slot.rect reaches that far.
        box = GrowWithin(Union(kept, box), kSpare, slot.rect);
    }
    // Without any sample, a tool would take the mask for a missing one.
    if (box.IsEmpty()) box = {slot.rect.left, slot.rect.top, slot.rect.left + 1, slot.rect.top + 1};

    BufferData mask;
    mask.nWidth = box.Width();
    mask.nHeight = box.Height();
    mask.ePixelFormat = format.ePixelFormat;
    mask.nChannelBoundary = format.nMaximum;
    // Rows are padded to a multiple of 4 samples: 301 pixels of 2 bytes take 304 * 2 = 608 bytes.
    mask.nStride = (mask.nWidth + 3) / 4 * 4 * PixelLayoutOf(format.ePixelFormat).BytesPerPixel();
    const size_t bytes = static_cast<size_t>(mask.nStride) * mask.nHeight;
    // Draw writes all samples of a new slot, so these may start as anything. To an old one it only
    // adds, which needs zeros.
    platform::Pages pages = bNew ? platform::Pages::Scratch(bytes) : platform::Pages(bytes);
    mask.pBuffer = pages.Data<uint8_t>();
    CHECK_ALLOC(mask.pBuffer);

    if (!kept.IsEmpty()) {
        CHECK_HR(WithSamples(mask, [&]<class Sample>(Plane<Sample> samples) {
            const Plane<const Sample> old{slot.pages.Data<Sample>(), kept.Width(), kept.Height(),
                                          slot.mask.nStride / sizeof(Sample)};
            return CopyPlane(old, SubPlane(samples, RelativeTo(kept, box)));
        }));
    }
    // A dab that is drawn counts, and would not show if only then its cover found no memory.
    MaskCover cover;
    if (!bNew) CHECK_HR(cover.Update(mask, {}));
    // All that can fail lies above, so a failure leaves the slot with its old samples, cover and
    // box.
    slot.mask = mask;
    slot.cover = std::move(cover);
    slot.pages = std::move(pages);
    slot.box = box;
    return S_OK;
}

HRESULT PrepareMask(const MaskMaker& maker, const SourceInfo& source, const MaskName& name,
                    const PixelBuffer& input, BlockMask& slot) {
    const MaskFormat format = maker.Format();
    DbgLog("[m_fnPrepare%sMask] MaskID: (%d)", format.szName, name.nMaskID);
    const Revision revision = maker.GetRevision(name);
    const bool bCovers = slot.revision != 0 && Contains(slot.rect, source.rectInput);
    if (bCovers && slot.revision == revision) return S_OK;

    // A slot that shows more than this input can still be added to, but then without the picture,
    // which the third argument tells the maker.
    if (!bCovers || !maker.CanDrawOn(name, slot, slot.rect == source.rectInput)) {
        DbgLog("[m_fnPrepare%sMask] Reset Mask", format.szName);
        slot = {.rect = source.rectInput};
    }
    const MaskCall call{source, name, slot.rect == source.rectInput ? &input : nullptr};
    CHECK_HR(MakeRoom(format, maker.Box(call, slot), slot));
    // The whole mask in its own coordinates. It has to follow MakeRoom, which may have exchanged
    // the box.
    MVRECT rectChanged = RelativeTo(slot.box, slot.box);
    CHECK_HR(maker.Draw(call, slot, rectChanged));
    CHECK_HR(slot.cover.Update(slot.mask, rectChanged));
    // Set last: after a failure the slot does not pass for current, and the next call tries again.
    slot.revision = revision;
    return S_OK;
}

}  // namespace

const MaskMaker* MaskData::FindMaker(int32_t eType) const {
    const auto found = makers.find(eType);
    return found == makers.end() ? nullptr : found->second;
}

Revision MaskData::GetRevision(const CBaseTaskInfo& task) const {
    // Stays 0 for a task without masks. Of masks at 5 and 9 the answer is 9; if the first is sent
    // again as 12, it is 12.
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
            DbgLog("[Mask] %s (task %d) names a mask of type (%d), but there are none of that type.",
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
        // The view may reach beyond the samples, where the mask counts as 0. An input from 0 to
        // 1000 over a box from 200 to 500 gives a view from -200 to 800 on samples from 0 to 300.
        masks.push_back(MaskView(slot.mask, &slot.cover).Sub(RelativeTo(source.rectInput, slot.box)));
    }
    return S_OK;
}

bool MaskData::CanDrawOn() const {
    const auto needsPicture = [this](const auto& entry) {
        const auto& [name, slot] = entry;
        // PrepareMasks makes a slot only once it has found the maker, so the lookup succeeds as
        // long as no maker is taken out.
        const MaskMaker& maker = *FindMaker(name.eType);
        return maker.CanDrawOn(name, slot, true) && !maker.CanDrawOn(name, slot, false);
    };
    return m_mapMasks[1].empty() && std::ranges::none_of(m_mapMasks[0], needsPicture);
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
