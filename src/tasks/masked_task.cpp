/*
 * Draws the masks that a setting names for one block and hands out views of them. PrepareMasks
 * looks up each mask in the slots of the block and redraws those marked dirty. For these
 * PrepareMask keeps the old memory where Fits allows it, takes new pages through Reset otherwise,
 * and lets the MaskMaker of the type draw. Samples, place and starting state stay in the slot
 * between calls, so that later strokes can build on them.
 */
#include "tasks/masked_task.h"

#include <algorithm>

namespace pixora {
namespace {

struct MaskRules {
    bool bKeepsPlace = false;    // what was drawn holds only for the same part of the picture
    bool bGrows = false;         // new strokes are added to the old mask
    bool bClearsAlways = false;  // starts anew even in the old memory
};

struct MaskKind {
    MaskType eType;
    const char* szName;
    PixelFormat ePixelFormat;
    int32_t nMaximum;
    MaskRules rules;
};

// A type must have a row here and a maker in MaskData to be drawn. Rules that a row leaves out are
// false, so a gradient reuses any memory of the right size, wherever the block now lies.
constexpr MaskKind kMaskKinds[] = {
    {MASK_TYPE_BRUSH, "Brush", PF_GRAY16, 4095, {.bKeepsPlace = true, .bGrows = true}},
    {MASK_TYPE_GRADIENT, "Gradient", PF_GRAY16, 4095, {}},
    {MASK_TYPE_SELECTION, "Selection", PF_GRAY8, 255, {.bKeepsPlace = true}},
    {MASK_TYPE_RAW, "Raw", PF_GRAY8, 255, {}},
    {MASK_TYPE_WARP, "Warp", PF_GRAY16, 4095, {.bKeepsPlace = true}},
    {MASK_TYPE_ELLIPSE, "Ellipse", PF_GRAY16, 4095, {.bClearsAlways = true}},
    {MASK_TYPE_CIRCLE_FOCUS, "CircleFocus", PF_GRAY16, 4096, {.bClearsAlways = true}},
    {MASK_TYPE_LINEAR_FOCUS, "LinearFocus", PF_GRAY16, 4096, {.bClearsAlways = true}},
};

const MaskKind* FindKind(int32_t nMaskType) {
    const auto* kind = std::ranges::find(kMaskKinds, nMaskType, &MaskKind::eType);
    return kind == std::end(kMaskKinds) ? nullptr : kind;
}

const MaskMaker* FindMaker(const MaskData* pMaskData, int32_t nMaskType) {
    if (!pMaskData) return nullptr;
    const auto maker = pMaskData->makers.find(nMaskType);
    return maker == pMaskData->makers.end() ? nullptr : maker->second;
}

// The size must match for all kinds. A growing mask also needs the same starting state and points
// already drawn, since its new strokes are added to what is there.
bool Fits(const MaskKind& kind, const BlockMask& block, const MaskCall& call, bool bFull) {
    const BufferData& mask = block.mask;
    const MVRECT& rect = call.source.rectInput;
    return mask.pBuffer && mask.nWidth == call.input.nWidth && mask.nHeight == call.input.nHeight &&
           (!kind.rules.bKeepsPlace ||
            (block.rectDrawn.left == rect.left && block.rectDrawn.top == rect.top)) &&
           (!kind.rules.bGrows || (block.bFull == bFull && block.nPointsDrawn > 0));
}

HRESULT Reset(const MaskKind& kind, const MaskCall& call, BlockMask& block) {
    DbgLog("[m_fnPrepare%sMask] Reset Mask", kind.szName);
    block = {};
    BufferData& mask = block.mask;
    mask.nWidth = call.input.nWidth;
    mask.nHeight = call.input.nHeight;
    mask.ePixelFormat = kind.ePixelFormat;
    mask.nChannelBoundary = kind.nMaximum;
    // Rows are padded to a multiple of 4 pixels: 101 pixels of 16 bits take 104 * 2 = 208 bytes.
    mask.nStride = (mask.nWidth + 3) / 4 * 4 * PixelLayoutOf(kind.ePixelFormat).BytesPerPixel();
    block.pages = platform::Pages(static_cast<size_t>(mask.nStride) * mask.nHeight);
    mask.pBuffer = block.pages.Data<uint8_t>();
    CHECK_ALLOC(mask.pBuffer);
    return S_OK;
}

// Covers the padding of the rows too, as it counts whole strides.
void Fill(const BufferData& mask, int32_t nValue) {
    const size_t bytes = static_cast<size_t>(mask.nStride) * mask.nHeight;
    if (mask.ePixelFormat == PF_GRAY16) {
        std::fill_n(reinterpret_cast<uint16_t*>(mask.pBuffer), bytes / 2, static_cast<uint16_t>(nValue));
    } else {
        std::fill_n(mask.pBuffer, bytes, static_cast<uint8_t>(nValue));
    }
}

HRESULT PrepareMask(const MaskKind& kind, const MaskMaker& maker, const MaskCall& call, BlockMask& block) {
    DbgLog("[m_fnPrepare%sMask] MaskID: (%d)", kind.szName, call.nMaskID);
    bool bFull = false;
    CHECK_HR(maker.StartsFull(call.nMaskID, bFull));
    const bool bFits = Fits(kind, block, call, bFull);
    if (!bFits) CHECK_HR(Reset(kind, call, block));
    // Old memory is refilled only for kinds that always clear; the others keep their samples for
    // Draw. New pages are filled only for a mask that starts full.
    if (bFits ? kind.rules.bClearsAlways : bFull) Fill(block.mask, bFull ? kind.nMaximum : 0);
    block.rectDrawn = call.source.rectInput;
    block.bFull = bFull;

    const HRESULT hr = LOG_HR(maker.Draw(call, block));
    if (FAILED(hr)) block = {};  // a half-drawn mask is no ground for more strokes
    if (hr == S_FALSE) Fill(block.mask, 0);
    return hr;
}

}  // namespace

HRESULT PrepareMasks(const SourceInfo& source, const CBaseMaskSettingArray& setting, const PixelBuffer& input,
                     MaskData* pMaskData, MaskTaskData& taskData) {
    std::vector<pairMaskID> masks;
    CHECK_HR(setting.GetMaskList(masks));
    // Comes before the check of pMaskData, so a setting without masks passes with a null pointer.
    if (masks.empty()) return S_OK;
    CHECK_PTR(pMaskData);

    auto& blocks = pMaskData->m_mapMasks[source.nBlockIndex];
    taskData.masks.resize(masks.size());
    for (size_t i = 0; i < masks.size(); ++i) {
        const auto found = blocks.find(masks[i]);
        // A mask without a slot is no failure: its entry keeps its place in the list, and a newly
        // added one has no samples and covers nothing.
        if (found == blocks.end()) continue;
        BlockMask& block = found->second;
        if (block.bDirty) {
            const MaskKind* pKind = FindKind(masks[i].first);
            if (!pKind) return E_NOTIMPL;
            const MaskMaker* pMaker = FindMaker(pMaskData, masks[i].first);
            CHECK_PTR(pMaker);
            CHECK_HR(PrepareMask(*pKind, *pMaker, {source, setting, input, masks[i].second}, block));
            // Must follow the drawing, because Reset replaces the whole slot, this flag included.
            block.bDirty = false;
        }
        // Only the description is copied. The view points into the pages of the slot and must not
        // be used after a Reset of it.
        taskData.masks[i] = block.mask;
    }
    return S_OK;
}

// Order and repeats count: 5, 2 is not the same as 2, 5.
bool NameSameMasks(const CBaseMaskSettingArray& a, const CBaseMaskSettingArray& b) {
    return a.vecMaskType == b.vecMaskType && a.vecMaskID == b.vecMaskID;
}

// Masks without a maker are passed over; if none has one, the result is 0.
Revision NewestMaskRevision(const CBaseMaskSettingArray& setting, const MaskData& maskData) {
    Revision nNewest = 0;
    for (size_t i = 0; i < setting.vecMaskID.size(); ++i) {
        const MaskMaker* maker = FindMaker(&maskData, setting.vecMaskType[i]);
        if (maker) nNewest = std::max(nNewest, maker->RevisionOf(setting.vecMaskID[i]));
    }
    return nNewest;
}

}  // namespace pixora
