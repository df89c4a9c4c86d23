/*
 * Keeps one field of displacements for a list of warps and, when the list changes, redoes only
 * what the change reaches. Update compares the wanted entries with the applied ones, Generate
 * walks on from the first that differs, and BeginEntry prepares the cells for an entry that cannot
 * be continued. One buffer holds all applied entries and a second all but the last, so only the
 * last can be made again without a full rebuild. The list, both buffers and the stroke state must
 * stay in step.
 */
#include "warp/warp_field.h"

#include <algorithm>
#include <utility>

#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/each_row.h"

namespace pixora {
namespace {

WarpVectorData CellsOf(const platform::Pages& pages, const SourceInfo& source) {
    const int32_t width = source.picture.nWidth;
    return {pages.Data<WarpCell>(), width, source.picture.nHeight, static_cast<size_t>(width)};
}

// Both have the same strokes as far as the first reaches.
bool Continues(const SelectedWarp& then, const SelectedWarp& now) {
    if (!then.liquify || !now.liquify || then.liquify->Started() != now.liquify->Started() ||
        then.nEnd > now.nEnd)
        return false;
    // A mask that starts behind the applied points may be switched on or off freely. With 10
    // points applied, one that starts at point 12 does not matter, while one that starts at 4 must
    // be selected in both or in neither.
    return std::ranges::all_of(now.liquify->Masks(), [&](const auto& mask) {
        const auto& [key, strokes] = mask;
        return strokes.nFirst >= then.nEnd || then.keys.contains(key) == now.keys.contains(key);
    });
}

bool IsSame(const SelectedWarp& then, const SelectedWarp& now) {
    if (then.mesh && now.mesh) return then.mesh->nRevision == now.mesh->nRevision;
    return then.nEnd == now.nEnd && Continues(then, now);
}

}  // namespace

HRESULT WarpField::Update(const std::vector<SelectedWarp>& wanted, const SourceInfo& source,
                          CWarpInfoData& info) {
    if (wanted.empty()) {
        *this = {};
        return S_OK;
    }
    if (!std::ranges::equal(m_applied, wanted, IsSame)) {
        // Renewed before any cell changes: a cancelled run leaves other cells behind, and a later
        // call may find exactly those wanted and report this number.
        m_nRevision = NewRevision();
        // The list is empty while cells change, so a failure leaves nothing that a later call
        // would take for applied.
        std::vector<SelectedWarp> applied = std::exchange(m_applied, {});
        const HRESULT hr = Generate(wanted, source, applied);
        if (FAILED(hr)) return hr;
        m_applied = std::move(applied);
        if (hr == S_FALSE) return E_FAIL;
    }
    info.warpVectorData = CellsOf(m_field, source);
    info.nRevision = m_nRevision;
    return S_OK;
}

// S_FALSE: it was cancelled, and `applied` tells how far it got.
HRESULT WarpField::Generate(const std::vector<SelectedWarp>& wanted, const SourceInfo& source,
                            std::vector<SelectedWarp>& applied) {
    size_t nUnchanged = std::ranges::mismatch(applied, wanted, IsSame).in1 - applied.begin();
    // With A, B, C applied, A, B, D remakes only the last entry. A, X, C differs before the last,
    // and A, B drops it; both start from nothing.
    if (nUnchanged + 1 < applied.size() || nUnchanged == wanted.size()) {
        applied.clear();
        nUnchanged = 0;
    }
    for (size_t i = nUnchanged; i < wanted.size(); ++i) {
        if (source.render.IsCancelled()) return S_FALSE;
        const SelectedWarp& entry = wanted[i];
        if (i == applied.size()) {
            // The field so far becomes the earlier one, and BeginEntry then overwrites the buffer
            // that comes back in exchange.
            if (i > 0) std::swap(m_field, m_earlier);
            applied.emplace_back();
        }
        const bool bContinues = Continues(applied[i], entry);
        size_t next = bContinues ? applied[i].nEnd : 0;
        if (!bContinues) CHECK_HR(BeginEntry(entry, i == 0, source));

        for (; next < entry.nEnd && !source.render.IsCancelled(); ++next) {
            const LiquifyPoint& point = (*entry.liquify)[next];
            if (entry.keys.contains(point.Key()))
                CHECK_HR(m_liquify.AddPoint(point, CellsOf(m_field, source), source.fHostScale));
        }
        applied[i] = entry;
        // Points are applied whole, so this count tells exactly which are in the cells. Points of
        // masks that are not selected count too. After a cancel, the next call goes on here.
        applied[i].nEnd = next;
        if (next < entry.nEnd) return S_FALSE;
    }
    return S_OK;
}

// Makes the field from the earlier one: with the mesh, or ready for the first point.
HRESULT WarpField::BeginEntry(const SelectedWarp& entry, bool bFirst, const SourceInfo& source) {
    m_liquify = {};
    if (bFirst) m_earlier = {};
    // sizeof stands first so that the whole product is computed in size_t and not in int32_t.
    if (!m_field)
        m_field = platform::Pages::Scratch(sizeof(WarpCell) * source.picture.nWidth * source.picture.nHeight);
    CHECK_ALLOC(m_field);
    const WarpVectorData field = CellsOf(m_field, source);
    const ConstWarpVectorData earlier = CellsOf(m_earlier, source);
    if (entry.mesh) return GenerateMeshField(entry.mesh->meshTable, source.fHostScale, earlier, field);
    if (!bFirst) return CopyPlane(earlier, field);
    return ForEachRow(field.Rect(), [&](int32_t y) { std::fill_n(field.Row(y), field.width, WarpCell{}); });
}

}  // namespace pixora
