#pragma once

#include <map>
#include <optional>

#include "selection/selection_line.h"
#include "tasks/mask_maker.h"

namespace pixora {

// The selections of a buffer. No render forgets them. Masks are drawn from where the lens has moved a
// selection; objects, which are made in front of the lens, read it as it was sent.
class CSelectionData final : public RecordStore, public MaskMaker {
public:
    struct Sent {
        SelectionLineInfo line;
        Revision revision = 0;  // stays when the same is sent again
    };

    // Null for a selection that was never sent, or has been cleared.
    const Sent* FindSent(int32_t nMaskID) const;

    HRESULT Add(const BaseMaskInfo& record, const RecordTarget& target) override;
    HRESULT AddEffectInfo(const EffectInfo& record, const RecordTarget& target) override;
    void ClearAll() override { m_selectionLineSet.clear(); }

    MaskFormat Format() const override { return {"Selection", PF_GRAY8, 255}; }
    bool Knows(const MaskName& name, const TaskList&) const override { return FindSent(name.nMaskID); }
    Revision GetRevision(const MaskName& name) const override;
    void Update(const MaskRender& render) override;
    MVRECT Box(const MaskCall& call, const BlockMask& slot) const override;
    HRESULT Draw(const MaskCall& call, BlockMask& slot, MVRECT& rectChanged) const override;

private:
    struct Selection {
        Sent sent;
        MaskMappings mappings = {};
        std::optional<SelectionLineInfo> moved =
            {};  // by these mappings, where it differs from what was sent
        HRESULT hrMoved = S_OK;
        Revision revision = 0;  // of what is drawn

        const SelectionLineInfo& Drawn() const { return moved ? *moved : sent.line; }
        void Follow(const MaskMappings& newMappings);
    };

    void Keep(int32_t nMaskID, SelectionLineInfo line);

    std::map<int32_t, Selection> m_selectionLineSet;
};

}  // namespace pixora
