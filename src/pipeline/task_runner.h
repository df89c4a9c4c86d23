#pragma once

#include <span>

#include "tasks/effect_data_pool.h"
#include "tasks/planned_task.h"
#include "tasks/source_info.h"

namespace pixora {

// Runs planned tasks on buffers. Blocks use it side by side.
class TaskRunner {
public:
    explicit TaskRunner(const CEffectDataContainer& pool) : m_pool(pool) {}

    // A task on the whole input; one in place takes the same buffer twice. E_FAIL once the render is
    // cancelled.
    HRESULT RunTask(const PlannedTask& task, const SourceInfo& sourceInfo, PixelBuffer& input,
                    PixelBuffer& output) const;

    // The tasks of a group, until one fails. Their pictures are among the debug images.
    HRESULT m_fnProcess(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo, PixelBuffer& input,
                        PixelBuffer& output) const;

    // Front or tail steps, until one fails.
    HRESULT RunWithoutPixels(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo) const;

private:
    const CEffectDataContainer& m_pool;
};

}  // namespace pixora
