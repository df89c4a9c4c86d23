#pragma once

#include "cache/data_cache.h"
#include "tasks/task_processor.h"

namespace pixora {

// The task data of a block that is one entry of a data cache.
template <class Entry, class Base = BaseTaskData>
struct CachedTaskData final : Base {
    CachedData<Entry> cached;

    // Lets compute(entry) fill the entry for the block's input, unless that still holds.
    template <class Compute>
    HRESULT Prepare(ImageServices& services, const SourceInfo& block, Compute compute) {
        return cached.Prepare(services, block.nBlockIndex, block.rectInput, compute);
    }
};

}  // namespace pixora
