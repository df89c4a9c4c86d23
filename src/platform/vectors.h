#pragma once

#include <cstdint>

namespace pixora {

// Four lanes in every instruction set; arithmetic works lane by lane.
using Float4 [[gnu::vector_size(16)]] = float;
using Int4 [[gnu::vector_size(16)]] = int32_t;
using Uint4 [[gnu::vector_size(16)]] = uint32_t;

// Eight lanes. Not for parameters and results of functions: how they pass depends on the instruction set.
using Int8 [[gnu::vector_size(32)]] = int32_t;

}  // namespace pixora
