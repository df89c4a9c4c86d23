/*
 * Multiplies square matrices of any size and inverts 3 × 3 ones by Gauss-Jordan elimination, which
 * reduces a local copy while the identity in out turns into the inverse.
 */
#include "pixel/matrix3.h"

#include <algorithm>
#include <cmath>

#include "runtime/check.h"

namespace pixora {

HRESULT MatrixMultiply(const double* Input1, const double* Input2, double* Result, int n) {
    CHECK_PTR(Input1);
    CHECK_PTR(Input2);
    CHECK_PTR(Result);
    for (int i = 0; i < n; ++i) {
        for (int j = 0; j < n; ++j) {
            double sum = 0;
            for (int k = 0; k < n; ++k) sum += Input1[i * n + k] * Input2[k * n + j];
            Result[i * n + j] = sum;
        }
    }
    return S_OK;
}

HRESULT MatrixInverse3x3(const double* in, double* out) {
    CHECK_PTR(in);
    CHECK_PTR(out);
    constexpr double kSmallestPivot = 1e-7;
    double a[3][3];
    std::copy_n(in, 9, a[0]);
    for (int i = 0; i < 9; ++i) out[i] = i % 4 == 0 ? 1.0 : 0.0;

    for (int c = 0; c < 3; ++c) {
        // The first row from c down with a large enough entry becomes the pivot row. The negated
        // comparison also passes over not-a-number, so a column with nothing better ends in
        // E_FAIL.
        int pivot = c;
        while (pivot < 3 && !(std::abs(a[pivot][c]) >= kSmallestPivot)) ++pivot;
        if (pivot == 3) return E_FAIL;
        if (pivot != c) {
            std::swap(a[pivot], a[c]);
            std::swap_ranges(out + 3 * pivot, out + 3 * pivot + 3, out + 3 * c);
        }
        const double scale = 1.0 / a[c][c];
        for (int i = c; i < 3; ++i) a[c][i] *= scale;
        for (int i = 0; i < 3; ++i) out[3 * c + i] *= scale;
        for (int r = 0; r < 3; ++r) {
            if (r == c) continue;
            // Read before the loop below clears a[r][c]. a[c][c] is 1 only up to rounding, so the
            // stored value is divided out.
            const double factor = a[r][c] / a[c][c];
            for (int i = c; i < 3; ++i) a[r][i] -= factor * a[c][i];
            for (int i = 0; i < 3; ++i) out[3 * r + i] -= factor * out[3 * c + i];
        }
    }
    return S_OK;
}

}  // namespace pixora
