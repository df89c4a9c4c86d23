// Protect strokes paint soft discs into a mask: the one that holds warp strokes back, or a warp mask.
#pragma once

#include <optional>

#include "runtime/region_kernel.h"
#include "warp/liquify_points.h"

namespace pixora {

inline constexpr int32_t kFullProtection = 4095;

struct ProtectionMask {
    Plane<uint16_t> samples;
    MVRECT rect;   // the part of the picture that they show
    float fScale;  // pixels of the host's coordinates for each sample
};

// Paints the point, and the way to it from the one before if that belongs to its stroke. Widens rectChanged,
// which counts from the first sample.
HRESULT PaintProtectPoint(const std::optional<LiquifyPoint>& before, const LiquifyPoint& point,
                          const ProtectionMask& mask, MVRECT& rectChanged);

}  // namespace pixora
