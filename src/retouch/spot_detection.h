#pragma once

#include "tasks/task_table.h"

namespace pixora {

// The task that proposes the source of a spot within the rendered region.
TaskRows SpotDetectionTasks();

}  // namespace pixora
