#pragma once

#include "cache/data_cache.h"
#include "pixel/pixel_buffer.h"

namespace pixora {

// The edges of a block and the mask made from them.
struct SharpnessTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_SHARPNESS;
    static constexpr const char* kContent = "Sharpness Data";

    OwnedIntPixelBuffer ImageBuffer;
    OwnedPixelBuffer MaskBuffer;  // only for settings with a mask

    HRESULT CreateCache(int32_t width, int32_t height);  // only ImageBuffer
    HRESULT CreateMask();

    static bool IsSettingChanged(const CBaseTaskInfo& previous, const CBaseTaskInfo& current);
};

}  // namespace pixora
