// Where a vignette works. Its shape is drawn at half the picture's size, stretched, and turned into weights
// by a curve. Only the cells under the wanted rectangle are drawn.
#pragma once

#include <array>
#include <cstdint>

#include "strategies/mask_plane.h"
#include "tasks/finish_task.h"

namespace pixora {

struct CVignetteSetting;

// For each byte of a mask, how much of the effect the pixel gets: 0..1.
using VignetteWeights = std::array<float, 256>;

// The larger the midpoint (0..100), the steeper the curve.
HRESULT CreateMaskCurveMapping(int32_t nMidpoint, VignetteWeights& weights);

// A byte for each pixel of a part: 0 in the middle of the picture, rising towards its edges.
using VignetteMask = OwnedMask;

// The bytes rise to nStrength percent of 255, and are the same in every part. The setting is in range.
HRESULT GetVignetteMask(const CVignetteSetting& setting, int32_t nStrength, const PicturePart& part,
                        VignetteMask& mask);

}  // namespace pixora
