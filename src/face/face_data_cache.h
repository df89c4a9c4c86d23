#pragma once

#include <map>
#include <memory>
#include <utility>

#include "pixora/task_ids.h"
#include "runtime/check.h"

namespace pixora {

// The masks that the face tasks of a buffer have made, one entry for each task and face. They depend on no
// amount and on no other edit. Faces run one after another, so there is no lock.
class CFaceDataCache {
public:
    using Key = std::pair<TaskID, int32_t>;

    // Off, it keeps nothing.
    void SetEnable(bool bEnable) {
        m_bEnable = bEnable;
        if (!bEnable) m_entries.clear();
    }

    template <class IsWanted>
    void KeepOnly(IsWanted isWanted) {
        std::erase_if(m_entries, [&](const auto& entry) { return !isWanted(entry.first); });
    }

    // The masks of a shape, which is all that make(masks) makes them from.
    template <class Masks, class Shape, class Make>
    HRESULT GetCacheData(const Key& key, const Shape& shape, std::shared_ptr<const Masks>& pMasks,
                         Make make) {
        using Entry = std::pair<Shape, Masks>;
        auto known = m_entries.extract(key);
        auto pEntry = known ? std::static_pointer_cast<Entry>(std::move(known.mapped())) : nullptr;
        if (pEntry && pEntry->first == shape) {
            DbgLog("[Cache Hit]");
        } else {
            DbgLog("[Cache Miss]");
            pEntry = std::make_shared<Entry>(shape, Masks());
            CHECK_HR(make(pEntry->second));
        }
        if (m_bEnable) m_entries.emplace(key, pEntry);
        pMasks = {pEntry, &pEntry->second};
        return S_OK;
    }

private:
    std::map<Key, std::shared_ptr<void>> m_entries;
    bool m_bEnable = false;
};

}  // namespace pixora
