// What an identifier tells about its task.
#pragma once

#include "pixora/task_ids.h"

namespace pixora {

// The role sits in the low four bits of an identifier, so an identifier ending in hex 3 is a
// Query.
enum class TaskRole {
    Adjustment = 1,
    Tool = 2,
    Query = 3,
    Detection = 4,
    Internal = 5,
    Library = 7,
    Face = 8
};

// Low bits without an enumerator, such as 0 or 6, still come back as a TaskRole.
constexpr TaskRole RoleOf(TaskID task) {
    return static_cast<TaskRole>(task & 0xF);
}

constexpr bool IsHistogram(TaskID task) {
    return task == TASK_HISTOGRAM || task == TASK_LEVEL_HISTOGRAM || task == TASK_LEVEL_RGB_HISTOGRAM ||
           task == TASK_TONE_CURVE_HISTOGRAM || task == TASK_TONE_CURVE_RGB_HISTOGRAM;
}

}  // namespace pixora
