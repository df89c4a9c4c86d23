#pragma once

#include <cstdint>

#include "pixel/host_rows.h"
#include "tasks/task_table.h"

namespace pixora {

// Keeps what expensive tasks computed on the way, for each block, so that the next render need not.
class CDataCacheManager {
public:
    explicit CDataCacheManager(CTaskProcessorFactory&) {}

    void SetEnable(bool) {}

    // Around the blocks of a render, on its thread.
    HRESULT BeginRun(const MVRECT& /*region*/, const TaskList& /*block tasks*/) { return S_OK; }
    HRESULT PrepareBlocks(const TaskList& /*block tasks*/, const HostRows& /*source*/,
                          int32_t /*block count*/) {
        return S_OK;
    }
    HRESULT EndRun() { return S_OK; }
};

}  // namespace pixora
