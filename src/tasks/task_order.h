#pragma once

#include <cstdint>

#include "pixora/task_ids.h"

namespace pixora {

// The orders in which tasks run. Which one holds depends on the tasks in the list, see SortTasks().
enum ExecutionOrder : int32_t {
    EXECUTION_ORDER_A,  // newest effect version 7 or more
    EXECUTION_ORDER_B,  // with a detection of the automatic tone
    EXECUTION_ORDER_C,  // version 7 or more, with black and white
    EXECUTION_ORDER_D,  // below version 7
    EXECUTION_ORDER_E,  // below version 7, with black and white
};

// 1 for the task that runs first. 0 for tasks that the order does not know; they run before all others.
int32_t GetExecutionRank(ExecutionOrder order, TaskID task);

}  // namespace pixora
