#pragma once

#include <cstdint>
#include <string>

namespace pixora {

// What the log and the timing records call a task.
std::string GetTaskName(int32_t taskID);

// What the file of a debug image calls it. Without such a name the text lasts until the thread's next one.
const wchar_t* GetTaskNameW(int32_t taskID);

}  // namespace pixora
