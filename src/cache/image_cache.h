#pragma once

#include <cstdint>
#include <span>

#include "pixel/pixel_buffer.h"
#include "tasks/buffer_settings.h"
#include "tasks/task_table.h"

namespace pixora {

// Keeps, for each block, the picture as it was between two tasks: so that the next render of a list that
// changed only behind that place starts there, and so that the host can ask for pixels of it.
class CImageCacheManager {
public:
    explicit CImageCacheManager(CTaskProcessorFactory&) {}

    void SetCacheImageEnable(bool) {}

    // The render thread plans with these, in this order.
    HRESULT m_fnUpdateBlockList(const TaskList& /*front*/) { return S_OK; }
    bool SnapShotMatch(const TaskList& /*block tasks*/) { return false; }
    size_t GetSnapShotIndex() const { return 0; }
    HRESULT PredictSnapShot(TaskList& /*block tasks*/, size_t& index) {
        index = 0;
        return S_OK;
    }
    bool CheckSnapShotSizeMatch(std::span<const MVRECT> /*output rectangles*/) { return false; }
    HRESULT InitCache(int32_t /*block count*/, ImageCacheType) { return S_OK; }

    // Block jobs call these, each for its own block.
    HRESULT CacheBlock(const PixelBuffer&, const MVRECT& /*output*/, const MVRECT& /*block*/,
                       int32_t /*index*/, ImageCacheType) {
        return S_OK;
    }
    HRESULT GetCacheBlock(PixelBuffer&, int32_t /*index*/, ImageCacheType) const { return E_FAIL; }
};

}  // namespace pixora
