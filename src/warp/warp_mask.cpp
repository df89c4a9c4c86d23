/*
 * Paints the protect strokes of the named masks into a 16 bit gray mask, one block at a time.
 * Update takes the state of the store that all later calls read. A slot remembers how many points
 * it has seen and which it painted last, so when strokes were only added, Draw goes on from there.
 */
#include "warp/warp_mask.h"

#include <algorithm>

#include "runtime/check.h"
#include "warp/protection.h"

namespace pixora {
namespace {

// Where the drawing of a slot goes on.
struct Progress final : BlockMask::MakerState {
    Revision nStarted = 0;  // of the strokes
    std::optional<LiquifyPoint> lastPoint;
};

}  // namespace

MaskFormat WarpMaskMaker::Format() const {
    return {"Warp", PF_GRAY16, kFullProtection};
}

// Only the named protect masks count, so strokes on other masks leave the drawn blocks valid. A
// change that did more than add strokes shows through nMasksStarted.
Revision WarpMaskMaker::GetRevision(const MaskName& name) const {
    Revision newest = m_state->nMasksStarted;
    const auto liquify = m_state->LastStrokes();
    if (!liquify) return newest;
    for (const int32_t nMaskID : name.vecWarpIDs) {
        const auto strokes = liquify->Masks().find({true, nMaskID});
        if (strokes != liquify->Masks().end()) newest = std::max(newest, strokes->second.nRevision);
    }
    return newest;
}

void WarpMaskMaker::Update(const MaskRender& render) {
    m_state = render.services.picture.Get<CWarpingContainer>().ForRender();
}

bool WarpMaskMaker::CanDrawOn(const MaskName&, const BlockMask& slot, bool) const {
    const auto liquify = m_state->LastStrokes();
    return liquify && slot.state && static_cast<const Progress&>(*slot.state).nStarted == liquify->Started();
}

HRESULT WarpMaskMaker::Draw(const MaskCall& call, BlockMask& slot, MVRECT& rectChanged) const {
    // A slot that is drawn by half counts for nothing.
    if (std::exchange(slot.revision, 0) == 0) {
        CHECK_HR(FillMask(slot.mask, 0));
    } else {
        rectChanged = {};
    }
    const auto liquify = m_state->LastStrokes();
    if (!liquify) return S_OK;
    if (!slot.state) slot.state = std::make_unique<Progress>();
    auto& progress = static_cast<Progress&>(*slot.state);
    progress.nStarted = liquify->Started();

    // nStride counts bytes and the plane counts samples, hence the division.
    const Plane<uint16_t> samples{slot.pages.Data<uint16_t>(), slot.mask.nWidth, slot.mask.nHeight,
                                  slot.mask.nStride / sizeof(uint16_t)};
    const ProtectionMask mask{samples, slot.box, call.source.fHostScale};
    for (; slot.nDabs < liquify->Count(); ++slot.nDabs) {
        const LiquifyPoint& point = (*liquify)[slot.nDabs];
        // The binary search needs vecWarpIDs in ascending order. Points passed over here still
        // advance nDabs.
        if (!point.Key().bProtect || !std::ranges::binary_search(call.name.vecWarpIDs, point.nMaskID))
            continue;
        CHECK_HR(PaintProtectPoint(progress.lastPoint, point, mask, rectChanged));
        progress.lastPoint = point;
    }
    return S_OK;
}

}  // namespace pixora
