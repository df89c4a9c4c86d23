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

    // All tasks on the whole input, until one fails or the render is cancelled. Tasks in place take the same
    // buffer twice.
    HRESULT m_fnProcess(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo, PixelBuffer& input,
                        PixelBuffer& output) const;

private:
    HRESULT RunTask(const PlannedTask& task, const SourceInfo& sourceInfo, PixelBuffer& input,
                    PixelBuffer& output) const;

    const CEffectDataContainer& m_pool;
    const std::atomic<bool>& m_bCancelled;
};

}  // namespace pixora
