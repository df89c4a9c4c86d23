#pragma once

#include "tasks/base_setting.h"

namespace pixora {

// Brings the coordinates and sizes of a setting from the host's picture to a buffer of it. fScale is the
// number of pixels in the host's picture for each pixel in the buffer.
void ScaleTaskInfo(CBaseTaskInfo& task, float fScale);

}  // namespace pixora
