#pragma once

#include "tasks/task_table.h"

namespace pixora {

// These paste patches that a task on the whole picture has made. Their own settings say nothing about them.
constexpr bool PastesPatches(TaskID eTaskID) {
    return eTaskID == TASK_APPLY_SPOT || eTaskID == TASK_APPLY_OBJECT;
}

// Whether a task makes of a picture what the one at its place made of it in an earlier render.
inline bool IsSameTask(const CBaseTaskInfo& previous, const CBaseTaskInfo& current,
                       CTaskProcessorFactory& factory) {
    if (previous.eTaskID != current.eTaskID || previous.eEffectVersion != current.eEffectVersion)
        return false;
    const CBaseTaskProcessor* processor = factory.GetTaskProcesor(current);
    return processor ? processor->IsSameSetting(previous, current) : previous.IsEqual(&current);
}

}  // namespace pixora
