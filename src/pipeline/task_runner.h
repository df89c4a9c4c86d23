#pragma once

#include <span>

#include "tasks/effect_data_pool.h"
#include "tasks/planned_task.h"
#include "tasks/source_info.h"

namespace pixora {

// The task runs on the OpenCL device of the render.
bool IsTwin(const PlannedTask& task);

// Runs planned tasks on buffers. Blocks use it side by side. A buffer that a twin has taken to the device
// stays there until somebody else looks at it.
class TaskRunner {
public:
    // `bOpenCL` is the host's switch, which the performance records tell.
    TaskRunner(const CEffectDataContainer& pool, bool bOpenCL) : m_pool(pool), m_bOpenCL(bOpenCL) {}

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
    const bool m_bOpenCL;
};

}  // namespace pixora
