#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "pixel/pixel_buffer.h"
#include "tasks/buffer_settings.h"
#include "tasks/planned_task.h"

namespace pixora {

// Keeps, for each block, the picture as it was between two tasks: so that the next render of a list that
// changed only behind that place starts there (the snapshot), and so that the host can ask for pixels of it.
class CImageCacheManager {
public:
    // Off, it keeps no snapshot.
    void SetCacheImageEnable(bool bEnable);

    // ---- Planning, on the render's thread and in this order ----

    // The number of tasks that made the snapshot, if it is whole and the list begins with them; else 0.
    size_t SnapShotMatch(const PlannedTasks& blockTasks);

    // The number of tasks that are as they were in the last render. `bTake`: a snapshot behind them is due,
    // since the one there is does not serve.
    size_t PredictSnapShot(const PlannedTasks& blockTasks, bool& bTake);

    // Whether the pictures of the blocks show these rectangles. If not, the snapshot is given up.
    bool CheckSnapShotSizeMatch(std::span<const MVRECT> rects);
    void ResetSnapShot() { m_ptrSnapShotTaskInfos.clear(); }

    // For each cache that the blocks are going to fill. Its earlier pictures can still be read by the blocks,
    // each until it stores its new one.
    HRESULT InitCache(int32_t nBlockCount, ImageCacheType eType);

    // ---- Blocks, side by side and each for itself ----

    // Keeps a picture that covers `output`. E_INVALIDARG if it has another size.
    HRESULT CacheBlock(const PixelBuffer& picture, const MVRECT& output, const MVRECT& block, int32_t index,
                       ImageCacheType eType);

    // Copies the picture of a block into the buffer's samples, which are as many, and its header.
    HRESULT GetCacheBlock(PixelBuffer& buffer, int32_t index, ImageCacheType eType) const;

    // ---- Queries ----

    // Red, green and blue of a pixel. E_FAIL where the last render that kept such pictures left none.
    HRESULT GetCachePixel(std::array<uint16_t, 3>& RGB, int32_t x, int32_t y, ImageCacheType eType) const;

private:
    struct Block {
        OwnedPixelBuffer picture;
        MVRECT rectPicture;   // what of the image the picture covers
        MVRECT rectBlock;     // the block's own share of it
        bool bValid = false;  // stored whole by the last render that had to
    };
    using ImageCache = std::array<Block, kMaxBlocks>;

    // Null for a type that names no cache.
    ImageCache* Find(ImageCacheType eType) {
        return eType >= TAT_MAP_CACHE && eType <= TONE_CURVE_MAP_CACHE ? &m_caches[eType - 1] : nullptr;
    }
    const ImageCache* Find(ImageCacheType eType) const {
        return const_cast<CImageCacheManager*>(this)->Find(eType);
    }

    bool m_bEnableCacheImage = false;
    PlannedTasks m_ptrLastBlockTaskInfos;
    PlannedTasks m_ptrSnapShotTaskInfos;  // what made the snapshot; empty: there is none
    std::array<ImageCache, 3> m_caches;
};

}  // namespace pixora
