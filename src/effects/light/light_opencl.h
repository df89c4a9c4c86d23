#pragma once

#include "effects/light/light_mask.h"
#include "opencl/memory_pool.h"

namespace pixora {

// As GetLumiGradientMask4, bit for bit.
HRESULT GetLumiGradientMask_OCL(CMemoryPool& pool, const PixelBuffer& pixelBufferSrc, const MaskRadii& radii,
                                float fGradientMin, const PixelBuffer& pixelBufferMask);

}  // namespace pixora
