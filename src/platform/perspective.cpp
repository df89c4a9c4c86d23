/*
 * Solves the perspective for the unit square first, then folds the rectangle's offset and size
 * into the matrix.
 */
#include "platform/perspective.h"

#include <algorithm>
#include <cmath>

namespace pixora::platform {

std::optional<Perspective> RectToQuad(double left, double top, double right, double bottom,
                                      const Quad& quad) {
    if (!(left < right && top < bottom)) return {};

    // From the unit square
    const auto& [a, b, c, d] = quad;
    const double bx = b[0] - c[0], by = b[1] - c[1], dx = d[0] - c[0], dy = d[1] - c[1];
    const double skewX = a[0] - b[0] - dx, skewY = a[1] - b[1] - dy;
    const double area = bx * dy - dx * by;
    // Both are 0 for a parallelogram, where a + c equals b + d; the transform is then affine.
    const double g = (skewX * dy - dx * skewY) / area, h = (bx * skewY - skewX * by) / area;
    Perspective m{b[0] - a[0] + g * b[0],
                  d[0] - a[0] + h * d[0],
                  a[0],  //
                  b[1] - a[1] + g * b[1],
                  d[1] - a[1] + h * d[1],
                  a[1],  //
                  g,
                  h,
                  1};

    for (size_t row = 0; row < 9; row += 3) {
        m[row] /= right - left;
        m[row + 1] /= bottom - top;
        // Needs the two factors already divided, so that left and top still land on a.
        m[row + 2] -= m[row] * left + m[row + 1] * top;
    }
    // With b, c and d on one line, area is 0 and the divisions leave infinities or NaN.
    if (!std::ranges::all_of(m, [](double value) { return std::isfinite(value); })) return {};
    return m;
}

}  // namespace pixora::platform
