#pragma once

#include <cstdint>

#include "pixel/pixel_buffer.h"
#include "tasks/task_table.h"

namespace pixora {

// Proposes a saturation from 0 to 30: the paler the colours of a picture, the more. A grey one gets 0.
HRESULT GetAutoSaturation(const PixelBuffer& pixelBufferIn, int32_t& nSaturation);

TaskRows AutoSaturationTasks();

}  // namespace pixora
