#include "pipeline/all_tasks.h"

#include "tasks/output_task.h"

namespace pixora {

const TaskTable& AllTasks() {
    static const TaskTable table({
        kOutputTasks,
    });
    return table;
}

}  // namespace pixora
