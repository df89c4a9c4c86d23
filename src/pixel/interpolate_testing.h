// A kernel that samples pictures, for the test and the benchmark.
#pragma once

#include "pixel/interpolate.h"
#include "runtime/region_kernel.h"

namespace pixora {

struct Turn {
    float x, y, cosine, sine;
};

}  // namespace pixora

#define PIXORA_INL "pixel/interpolate_test.inl"
#include "runtime/instruction_sets.inl"
