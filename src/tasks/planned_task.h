#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "tasks/task_processor.h"

namespace pixora {

// A task as one render has it. Caches keep these to tell what their pictures were made by.
struct PlannedTask {
    std::shared_ptr<CBaseTaskInfo> setting;
    const CBaseTaskProcessor* processor = nullptr;  // holds only during that render
    Revision nRevision = 0;                         // the newest of all that it reads beside its setting

    TaskID ID() const { return setting->eTaskID; }
};
using PlannedTasks = std::vector<PlannedTask>;

// Whether a task makes of a picture what one of an earlier render made of it.
inline bool IsSameTask(const PlannedTask& then, const PlannedTask& now) {
    const CBaseTaskInfo &a = *then.setting, &b = *now.setting;
    if (a.eTaskID != b.eTaskID || a.eEffectVersion != b.eEffectVersion || a.eProcessMode != b.eProcessMode ||
        then.nRevision != now.nRevision)
        return false;
    return now.processor ? now.processor->IsSameSetting(a, b) : a.IsEqual(&b);
}

inline bool AreSameTasks(std::span<const PlannedTask> then, std::span<const PlannedTask> now) {
    return std::ranges::equal(then, now, IsSameTask);
}

}  // namespace pixora
