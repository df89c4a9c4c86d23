// Small matrices of doubles, stored row after row.
#pragma once

#include "pixora/result.h"

namespace pixora {

// Result = Input1 · Input2, each n × n. Result must not be an input.
HRESULT MatrixMultiply(const double* Input1, const double* Input2, double* Result, int n);

// Inverts a 3 × 3 matrix. E_FAIL when it has no inverse; out is then unusable.
HRESULT MatrixInverse3x3(const double* in, double* out);

}  // namespace pixora
