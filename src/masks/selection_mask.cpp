/*
 * Keeps the selections of the host as runs in buffer pixels and draws masks from them. Records
 * come in through Add or AddEffectInfo and end in Keep, which replaces a selection only if
 * something differs. Update then moves the selections that tasks name through the mappings of the
 * render, and Box and Draw read the result. Each selection has two revisions: one for what was
 * sent and one for what is drawn.
 */
#include "masks/selection_mask.h"

#include <algorithm>

#include "masks/mask_entries.h"
#include "pixel/plane_record.h"
#include "runtime/check.h"

namespace pixora {
namespace {

// On an enlarged buffer a run becomes several rows. What 16 bits cannot hold is left out, and so are the
// further rows below the buffer.
std::vector<MaskRun> ScaledRuns(const MaskRun* pRuns, int32_t nCount, const RecordTarget& target) {
    // Clamps instead of casting, so a length of 60000 becomes 32767 and does not wrap to a
    // negative one.
    const auto narrow = [](int32_t value) {
        return static_cast<int16_t>(std::clamp(value, INT16_MIN, INT16_MAX));
    };
    // An exclusive end: with 32768 the last row can still be 32767, the greatest that a run can
    // name.
    const int32_t lastRowEnd = std::min(target.nHeight, INT16_MAX + 1);
    std::vector<MaskRun> scaled;
    for (const MaskRun& run : RunsOfHost(pRuns, nCount)) {
        const int32_t x = target.Rounded(run.x), top = target.Rounded(run.y);
        if (x > INT16_MAX || top > INT16_MAX) continue;
        // The end is where the next row starts, so neighbouring rows leave no gap. At twice the
        // size row 299 starts at 598 and row 300 at 600, which gives rows 598 and 599.
        const int32_t bottom = top < 0 ? top : std::min(target.Rounded(run.y + 1), lastRowEnd);
        // The first test lets a run keep one row where its end falls on its start, as on a reduced
        // buffer or above the picture.
        for (int32_t y = top; y == top || y < bottom; ++y)
            scaled.push_back({narrow(x), narrow(y), narrow(target.Rounded(run.length))});
    }
    return scaled;
}

}  // namespace

const CSelectionData::Sent* CSelectionData::FindSent(int32_t nMaskID) const {
    const auto found = m_selectionLineSet.find(nMaskID);
    return found == m_selectionLineSet.end() ? nullptr : &found->second.sent;
}

void CSelectionData::Keep(int32_t nMaskID, SelectionLineInfo line) {
    // Sending the same again must not touch the entry, or masks drawn from it would count as
    // outdated.
    if (const Sent* pSent = FindSent(nMaskID); pSent && pSent->line == line) return;
    const Revision revision = NewRevision();
    // The whole entry is replaced, with its mappings and moved runs. Until the next Update the
    // selection is drawn as it was sent.
    m_selectionLineSet[nMaskID] = {.sent = {std::move(line), revision}, .revision = revision};
}

HRESULT CSelectionData::Add(const BaseMaskInfo& record, const RecordTarget& target) {
    for (const SelectionMaskInfo& entry : EntriesOf<SelectionMaskInfo>(record)) {
        DbgLog("[MaskInfo] Compressed Mask ID: (%d) (%d, %d)", entry.nMaskID, entry.nRunCount,
               entry.nFeather);
        Keep(entry.nMaskID, {ScaledRuns(entry.pRuns, entry.nRunCount, target), entry.nFeather, entry.nExpand,
                             entry.bInvert != 0});
    }
    return S_OK;
}

// The older record knows neither growing nor inversion, and leaves both as they are.
HRESULT CSelectionData::AddEffectInfo(const EffectInfo& record, const RecordTarget& target) {
    const Sent* pSent = FindSent(record.nSelectionID);
    Keep(record.nSelectionID, {ScaledRuns(record.pRuns, record.nRunCount, target), record.nFeather,
                               pSent ? pSent->line.nExpand : 0, pSent && pSent->line.bInvert});
    return S_OK;
}

Revision CSelectionData::GetRevision(const MaskName& name) const {
    // This is the revision of what is drawn, which can change through the mappings alone. An
    // unknown selection has 0.
    const auto found = m_selectionLineSet.find(name.nMaskID);
    return found == m_selectionLineSet.end() ? 0 : found->second.revision;
}

// A failure waits for the block that draws the mask, and the next render tries again.
void CSelectionData::Selection::Follow(const MaskMappings& newMappings) {
    // A new entry has no mappings, so without a lens this returns at once and the sent runs are
    // drawn.
    if (newMappings == mappings && SUCCEEDED(hrMoved)) return;
    MaskMappings followed = newMappings;
    SelectionLineInfo line = sent.line;
    HRESULT hr = S_OK;
    for (const auto& mapping : followed) {
        if (SUCCEEDED(hr)) hr = LOG_HR(mapping->Map(line.runs));
    }
    // Has to come before moved is overwritten, since Drawn() still gives the earlier runs here.
    // New mappings that lead to the same runs keep the revision, while a failure, now or last
    // time, always renews it.
    if (FAILED(hr) || FAILED(hrMoved) || line != Drawn()) revision = NewRevision();
    // Runs that did not move are not stored twice; Drawn() then falls back to what was sent.
    moved = line == sent.line ? std::nullopt : std::optional(std::move(line));
    mappings = std::move(followed);
    hrMoved = hr;
}

// Moving a selection costs passes over the picture, so those that no task names wait.
void CSelectionData::Update(const MaskRender& render) {
    if (m_selectionLineSet.empty()) return;
    for (const auto& task : *render.source.render.pTasks) {
        for (const MaskName& name : MasksOf(*task)) {
            if (name.eType == MASK_TYPE_SELECTION && FindSent(name.nMaskID))
                m_selectionLineSet.at(name.nMaskID).Follow(render.mappings);
        }
    }
}

MVRECT CSelectionData::Box(const MaskCall& call, const BlockMask& slot) const {
    if (!FindSent(call.name.nMaskID)) return {};
    const MVRECT picture = call.source.picture.Rect();
    // Takes the same runs, picture and longer side as Draw, so that the box fits what is drawn.
    return SelectionBox(m_selectionLineSet.at(call.name.nMaskID).Drawn(), picture,
                        std::max(picture.Width(), picture.Height()), slot.rect);
}

HRESULT CSelectionData::Draw(const MaskCall& call, BlockMask& slot, MVRECT&) const {
    if (!FindSent(call.name.nMaskID)) return E_INVALIDARG;
    const Selection& selection = m_selectionLineSet.at(call.name.nMaskID);
    // Here the failure kept by Follow reaches the caller, for the block that needs this mask and
    // no other.
    CHECK_HR(selection.hrMoved);
    const MVRECT picture = call.source.picture.Rect();
    return SelectionGetMask(selection.Drawn(), picture, std::max(picture.Width(), picture.Height()), slot.box,
                            SamplesOf(slot.mask));
}

}  // namespace pixora
