#pragma once

#include <map>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "masks/dabs.h"
#include "tasks/mask_maker.h"

namespace pixora {

// One brush mask. When it is cleared or forgotten, its revisions stay.
struct BrushInfo {
    std::optional<bool> hostInverse;  // as its BrushMaskInfo says
    std::optional<bool> taskInverse;  // as a task of the host's last render says

    std::optional<Dab> last;               // where the stroke goes on from
    std::vector<BrushPoint> vecSrcPoints;  // as sent
    std::vector<BrushPoint> vecPoints;     // as drawn; a render adds those that were sent since the last
    size_t nColourAwareEnd = 0;            // behind so many dabs none is colour-aware

    Revision revision = 0;
    Revision started = 0;   // of the last change that did more than add dabs
    Revision coloured = 0;  // of the last one for which colour-aware dabs have to be drawn

    bool IsInverse() const { return taskInverse.value_or(hostInverse.value_or(false)); }
    void Restart() { revision = started = coloured = NewRevision(); }
};

// The brush masks of a buffer. A stroke is a row of dabs, half an inner radius apart.
class CBrushInfoContainer final : public RecordStore, public MaskMaker {
public:
    std::function<void()> Prepare(const BaseMaskInfo& record, const RecordTarget& target) override;
    HRESULT AddEffectInfo(const EffectInfo& effectInfo, const RecordTarget& target) override;

    // Clearing takes the strokes and keeps the BrushMaskInfo.
    HRESULT Clear(const BaseMaskClearInfo& record) override;
    HRESULT ClearByParameter(const void* pParam) override;
    void ClearAll() override;
    void Forget(int32_t nMaskID) override;

    MaskFormat Format() const override { return {"Brush", PF_GRAY16, 4095}; }
    bool Knows(const MaskName& name, const TaskList& tasks) const override;
    Revision GetRevision(const MaskName& name) const override { return GetBrushInfo(name.nMaskID).revision; }
    void Update(const MaskRender& render) override;
    bool CanDrawOn(const MaskName& name, const BlockMask& slot, bool bHasPicture) const override;
    MVRECT Box(const MaskCall& call, const BlockMask& slot) const override;
    HRESULT Draw(const MaskCall& call, BlockMask& slot, MVRECT& rectChanged) const override;

    // An empty one for a mask that was never sent.
    const BrushInfo& GetBrushInfo(int32_t nMaskID) const;

    // Those with strokes.
    std::set<int32_t> PaintedMasks() const;

    // For tasks with a mask of their own making: draws all dabs onto a filled mask of 8 or 16 bits. Picture
    // and mask show `rect`. Painting adds to the mask, whatever the host has said; one that was never sent
    // has no dabs.
    HRESULT DrawBrushMask(int32_t nMaskID, const PixelBuffer& picture, const MVRECT& rect,
                          const BufferData& mask) const;

    // The picture that colour-aware dabs look at is another one.
    void ForgetColours();

private:
    std::function<void()> Prepare(const BrushPointList& points, std::span<const BrushMaskInfo> entries,
                                  const RecordTarget& target);
    void TakeFillsOfTasks(const TaskList& tasks);
    void RemoveBrushInfo(int32_t nMaskID);

    std::map<int32_t, BrushInfo> m_brushes;
    const BrushInfo m_neverSent{};
    MaskMappings m_mappings;  // what the drawn dabs are made with
    Revision m_spotsRevision = 0;
};

}  // namespace pixora
