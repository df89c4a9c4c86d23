#pragma once

#include <array>
#include <optional>

namespace pixora::platform {

// A perspective transform, row after row: (x, y) becomes (row 0, row 1) / row 2, each applied to (x, y, 1).
using Perspective = std::array<double, 9>;

// Top left, top right, bottom right, bottom left, each as x and y.
using Quad = std::array<std::array<double, 2>, 4>;

// Takes the corners of a rectangle to those of the quad. None where either has no area.
std::optional<Perspective> RectToQuad(double left, double top, double right, double bottom, const Quad& quad);

}  // namespace pixora::platform
