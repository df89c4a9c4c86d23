// The rows of the effects that run on an OpenCL device too. Each stands in NAME_opencl.cpp beside its effect.
#pragma once

#include "tasks/task_table.h"

namespace pixora {

TaskRows ToneTwins();
TaskRows ExposureTwins();
TaskRows WhiteBalanceTwins();
TaskRows SaturationTwins();
TaskRows SharpnessTwins();
TaskRows BlackWhiteTwins();
TaskRows HslTwins();
TaskRows LightTwins();
TaskRows ClarityTwins();

}  // namespace pixora
