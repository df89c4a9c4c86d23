#pragma once

#include <atomic>
#include <span>

#include "pipeline/effect_data_pool.h"
#include "pipeline/render_plan.h"
#include "tasks/source_info.h"

namespace pixora {

// Runs planned tasks on buffers. Blocks use it side by side.
class TaskRunner {
public:
    TaskRunner(const CEffectDataContainer& pool, const std::atomic<bool>& bCancelled)
        : m_pool(pool), m_bCancelled(bCancelled) {}

    // A task on the whole input; one in place takes the same buffer twice. E_FAIL once the render is
    // cancelled.
    HRESULT RunTask(const PlannedTask& task, const SourceInfo& sourceInfo, PixelBuffer& input,
                    PixelBuffer& output) const;

    // The tasks of a group, until one fails. Their pictures are among the debug images.
    HRESULT m_fnProcess(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo, PixelBuffer& input,
                        PixelBuffer& output) const;

private:
    const CEffectDataContainer& m_pool;
    const std::atomic<bool>& m_bCancelled;
};

}  // namespace pixora
