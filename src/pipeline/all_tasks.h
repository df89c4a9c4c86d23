#pragma once

#include "tasks/task_table.h"

namespace pixora {

const TaskTable& AllTasks();

}  // namespace pixora
