#pragma once

#include <algorithm>
#include <span>

#include "pixora/masks.h"

namespace pixora {

// Entry is what the record's kind says.
template <class Entry>
std::span<const Entry> EntriesOf(const BaseMaskInfo& record) {
    return {static_cast<const Entry*>(record.pMaskEntries),
            static_cast<size_t>(std::max(record.nMaskEntryCount, 0))};
}

}  // namespace pixora
