/*
 * Allocates the planes that hold a block's edges and mask, and tells when a changed setting makes
 * them stale. A new radius or mask does; a new amount or detail does not.
 */
#include "effects/detail/sharpness_cache.h"

#include "effects/detail/sharpness.h"

namespace pixora {

HRESULT SharpnessTaskCache::CreateCache(int32_t width, int32_t height) {
    CHECK_HR(CreateScratchBuffer(width, height, 1, ImageBuffer));
    DbgLog("[DataCache] create sharpness ImageBuffer: (%d, %d)", width, height);
    return S_OK;
}

// Takes its size from ImageBuffer, so CreateCache must have succeeded before.
HRESULT SharpnessTaskCache::CreateMask() {
    CHECK_HR(CreateScratchBuffer(ImageBuffer.nWidth, ImageBuffer.nHeight, 1, MaskBuffer));
    DbgLog("[DataCache] create sharpness MaskBuffer: (%d, %d)", MaskBuffer.nWidth, MaskBuffer.nHeight);
    return S_OK;
}

// The other parameters only say what becomes of the edges.
bool SharpnessTaskCache::IsSettingChanged(const CBaseTaskInfo& previous, const CBaseTaskInfo& current) {
    const auto& a = static_cast<const CSharpenSetting&>(previous);
    const auto& b = static_cast<const CSharpenSetting&>(current);
    return a.fRadius != b.fRadius || a.nMask != b.nMask;
}

}  // namespace pixora
