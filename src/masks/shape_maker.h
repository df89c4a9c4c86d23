#pragma once

#include <map>
#include <optional>

#include "masks/mask_entries.h"
#include "runtime/check.h"
#include "tasks/mask_maker.h"

namespace pixora {

// The maker of a kind whose masks are one entry of the host each. An entry that is sent again replaces the
// earlier one.
template <class Entry>
class ShapeMaker : public RecordStore, public MaskMaker {
public:
    HRESULT Add(const BaseMaskInfo& record, const RecordTarget& target) final {
        const auto entries = EntriesOf<Entry>(record);
        for (const Entry& entry : entries) CHECK_HR(Check(entry, target));
        for (const Entry& entry : entries) {
            const Entry sent = TakeIn(entry, target);
            Shape& shape = m_shapes[entry.nMaskID];
            if (shape.sent && IsSame(*shape.sent, sent)) continue;
            shape = {sent, Map(sent, m_mappings), NewRevision()};
        }
        return S_OK;
    }

    HRESULT Clear(const BaseMaskClearInfo& record) final {
        const auto* pMaskClearInfo = RecordAs<MaskClearInfo>(record);
        CHECK_PTR(pMaskClearInfo);
        Forget(pMaskClearInfo->nMaskID);
        return S_OK;
    }

    void Forget(int32_t nMaskID) final {
        if (Find(nMaskID)) m_shapes[nMaskID] = {.revision = NewRevision()};
    }

    bool Knows(const MaskName& name, const TaskList&) const final { return Find(name.nMaskID); }

    Revision GetRevision(const MaskName& name) const final {
        const auto found = m_shapes.find(name.nMaskID);
        return found == m_shapes.end() ? 0 : found->second.revision;
    }

    void Update(const MaskRender& render) final {
        if (render.mappings == m_mappings) return;
        for (auto& [nMaskID, shape] : m_shapes) {
            if (!shape.sent) continue;
            const Entry drawn = Map(*shape.sent, render.mappings);
            if (!IsSame(drawn, shape.drawn)) shape = {shape.sent, drawn, NewRevision()};
        }
        m_mappings = render.mappings;
    }

    HRESULT Draw(const MaskCall& call, BlockMask& slot, MVRECT&) const final {
        const Entry* pEntry = Find(call.name.nMaskID);
        return pEntry ? GetMask(*pEntry, call.source.picture.Rect(), slot.box, slot.mask) : E_INVALIDARG;
    }

    MVRECT Box(const MaskCall& call, const BlockMask& slot) const final {
        const Entry* pEntry = Find(call.name.nMaskID);
        return pEntry ? BoxOf(*pEntry, slot.rect) : MVRECT{};
    }

    // All samples of `rect` beside it are 0.
    virtual MVRECT BoxOf(const Entry&, const MVRECT& rect) const { return rect; }

    // Writes all samples of a mask that shows `rect` of the picture.
    virtual HRESULT GetMask(const Entry& entry, const MVRECT& picture, const MVRECT& rect,
                            const BufferData& mask) const = 0;

protected:
    virtual HRESULT Check(const Entry&, const RecordTarget&) const { return S_OK; }

    // The entry in the pixels of the buffer.
    virtual Entry TakeIn(Entry entry, const RecordTarget& target) const = 0;

    // Both give the same mask.
    virtual bool IsSame(const Entry& a, const Entry& b) const = 0;

    void RenewAll() {
        for (auto& [nMaskID, shape] : m_shapes) {
            if (shape.sent) shape.revision = NewRevision();
        }
    }

private:
    struct Shape {
        std::optional<Entry> sent = {};  // a mask that has gone leaves its revision
        Entry drawn = {};
        Revision revision = 0;
    };

    // A kind follows the picture if MaskMapping knows its entries.
    static Entry Map(const Entry& sent, [[maybe_unused]] const MaskMappings& mappings) {
        if constexpr (requires(MaskMapping& mapping, Entry& entry) { mapping.Map(entry); }) {
            return Mapped(sent, mappings);
        } else {
            return sent;
        }
    }

    const Entry* Find(int32_t nMaskID) const {
        const auto found = m_shapes.find(nMaskID);
        return found != m_shapes.end() && found->second.sent ? &found->second.drawn : nullptr;
    }

    std::map<int32_t, Shape> m_shapes;
    MaskMappings m_mappings;  // what the drawn entries are made with
};

}  // namespace pixora
