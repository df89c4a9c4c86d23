// Asking for a white balance: of the whole picture, or with the dropper.
#pragma once

#include <cstdint>

#include "pixora/task_info.h"
#include "tasks/task_table.h"

namespace pixora {

// The task of the dropper, which runs in no render.
class Dropper {
public:
    // The light that makes a colour of the working space (red, green, blue) grey, from the record's white
    // point. After a failure that white point is the answer.
    virtual HRESULT GetDropColorTemperature(const uint16_t (&RGB)[3], WhiteBalanceValues& values) const = 0;

protected:
    ~Dropper() = default;
};

TaskRows AutoWhiteBalanceTasks();

}  // namespace pixora
