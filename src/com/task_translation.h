#pragma once

#include "tasks/base_setting.h"

namespace pixora {

// Turns the host's record of an edit into the settings of the tasks that make it: those for an image's task
// list, in the order in which they are added, and those that measure the whole picture first. The filter with
// the highest effect version that knows the task and is not above the record's version does it. S_FALSE:
// there is none, and no tasks. E_INVALIDARG: a number that the tasks would use is infinite or none at all.
HRESULT TranslateTask(const TrTaskInfo& info, ProcessMode eProcessMode, TaskList& vecPtrTaskInfos,
                      TaskList& vecPtrInfoTasks);

}  // namespace pixora
