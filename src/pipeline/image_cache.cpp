/*
 * Stores the pictures of blocks in three caches and decides when the snapshot among them can stand
 * in for the first tasks of a list. Planning compares the new list with that of the last render
 * and with the one that made the snapshot. The blocks then store or fetch their pictures by index.
 * A snapshot counts only while its task list, the valid flags and the rectangles all agree, so a
 * render that stops halfway cannot pass off old pictures as new.
 */
#include "pipeline/image_cache.h"

#include <algorithm>

#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/task_names.h"
#include "tasks/task_role.h"

namespace pixora {
namespace {

// Answers something to the host, so it has to run each time.
bool RunsAlways(const CBaseTaskInfo& task) {
    const TaskRole role = RoleOf(task.eTaskID);
    return role == TaskRole::Query || role == TaskRole::Detection || task.bInfoTask;
}

const char* NameOf(ImageCacheType eType) {
    constexpr const char* kNames[] = {"TAT_MAP_CACHE", "SNAPSHOT_CACHE", "TONE_CURVE_MAP_CACHE"};
    // Types count from 1, and the index is not checked: CacheBlock gets here only after Find has
    // accepted the type.
    return kNames[eType - 1];
}

}  // namespace

// ---- Planning ----

void CImageCacheManager::SetCacheImageEnable(bool bEnable) {
    m_bEnableCacheImage = bEnable;
    if (bEnable) return;
    ResetSnapShot();
    m_ptrLastBlockTaskInfos.clear();
    *Find(SNAPSHOT_CACHE) = {};
}

size_t CImageCacheManager::SnapShotMatch(const PlannedTasks& blockTasks) {
    // A picture without the flag was due to be replaced, but its render ended too soon. A block
    // that never got memory is not caught here; its empty rectPicture fails in
    // CheckSnapShotSizeMatch.
    const auto isHalfDone = [](const Block& block) { return block.picture.pBuffer && !block.bValid; };
    if (std::ranges::any_of(*Find(SNAPSHOT_CACHE), isHalfDone)) ResetSnapShot();
    const PlannedTasks& tasks = m_ptrSnapShotTaskInfos;
    // The whole snapshot list has to open the new one: made by A, B it serves A, B, C with 2, but
    // A alone with 0.
    if (tasks.empty() || tasks.size() > blockTasks.size() ||
        !AreSameTasks(tasks, std::span(blockTasks).first(tasks.size())))
        return 0;
    DbgLog("[SnapShotMatch] Last Task: (%s)", GetTaskName(tasks.back().ID()).c_str());
    return tasks.size();
}

size_t CImageCacheManager::PredictSnapShot(const PlannedTasks& blockTasks, bool& bTake) {
    bTake = false;
    if (!m_bEnableCacheImage) return 0;
    const size_t count = std::min(blockTasks.size(), m_ptrLastBlockTaskInfos.size());
    size_t index = 0;
    // Stops at a task that answers the host, since a snapshot behind it would skip it. With A, B,
    // C last time and A, B, D now, index ends at 2.
    while (index < count && !RunsAlways(*blockTasks[index].setting) &&
           IsSameTask(m_ptrLastBlockTaskInfos[index], blockTasks[index])) {
        ++index;
    }
    m_ptrLastBlockTaskInfos = blockTasks;
    const auto same = std::span(blockTasks).first(index);
    if (AreSameTasks(m_ptrSnapShotTaskInfos, same)) return index;

    // Until the blocks have stored their new pictures, the old ones belong to no list.
    ResetSnapShot();
    for (Block& block : *Find(SNAPSHOT_CACHE)) block.bValid = false;
    if (index == 0) return 0;
    DbgLog("[PredictSnapShot] index: (%zu) Last Task: (%s)", index, GetTaskName(same.back().ID()).c_str());
    // Names the list before any block has stored its picture. Should the render stop, the flags
    // cleared above make the next SnapShotMatch drop it.
    m_ptrSnapShotTaskInfos.assign(same.begin(), same.end());
    bTake = true;
    return index;
}

bool CImageCacheManager::CheckSnapShotSizeMatch(std::span<const MVRECT> rects) {
    const auto shows = [](const MVRECT& rect, const Block& block) { return block.rectPicture == rect; };
    // Compares as many blocks as there are rectangles, so there may be at most kMaxBlocks of them.
    if (std::equal(rects.begin(), rects.end(), Find(SNAPSHOT_CACHE)->begin(), shows)) return true;
    ResetSnapShot();
    return false;
}

HRESULT CImageCacheManager::InitCache(int32_t nBlockCount, ImageCacheType eType) {
    if (nBlockCount < 0 || nBlockCount > kMaxBlocks) return E_INVALIDARG;
    ImageCache* pImageCache = Find(eType);
    CHECK_PTR(pImageCache);
    for (int32_t i = 0; i < kMaxBlocks; ++i) {
        Block& block = (*pImageCache)[i];
        block.bValid = false;
        // The first nBlockCount blocks keep their old pictures for reading. The surplus ones are
        // emptied, or they would look half done to SnapShotMatch from then on.
        if (i < nBlockCount || !block.picture.pBuffer) continue;
        block = {};
        DbgLog("[InitCache] reset cache type: (%d) block: (%d)", static_cast<int>(eType), i);
    }
    return S_OK;
}

// ---- Blocks ----

HRESULT CImageCacheManager::CacheBlock(const PixelBuffer& picture, const MVRECT& output, const MVRECT& block,
                                       int32_t index, ImageCacheType eType) {
    CHECK_PTR(picture.pBuffer);
    if (output.Width() != picture.nWidth || output.Height() != picture.nHeight || index < 0 ||
        index >= kMaxBlocks)
        return E_INVALIDARG;
    ImageCache* pImageCache = Find(eType);
    CHECK_PTR(pImageCache);
    Block& kept = (*pImageCache)[index];
    // Comes before anything that can fail, and is set again only after the copy.
    kept.bValid = false;
    kept.rectPicture = {};  // what stands there counts for no region, should memory run out
    CHECK_HR(CreateScratchBuffer(picture.nWidth, picture.nHeight, 4, kept.picture, picture.nColorDepth,
                                 picture.nChannelBoundary));
    kept.picture.eColorSpace = picture.eColorSpace;
    kept.picture.byHostData = picture.byHostData;
    CHECK_HR(CopyPlane<uint16_t>(picture.View(), kept.picture.View()));
    kept.rectPicture = output;
    kept.rectBlock = block;
    kept.bValid = true;
    DbgLog("[%s] width: (%d) height: (%d) ROI: (%d, %d) block: (%d)", NameOf(eType), picture.nWidth,
           picture.nHeight, output.left, output.top, index);
    return S_OK;
}

HRESULT CImageCacheManager::GetCacheBlock(PixelBuffer& buffer, int32_t index, ImageCacheType eType) const {
    if (index < 0 || index >= kMaxBlocks) return E_INVALIDARG;
    const ImageCache* pImageCache = Find(eType);
    CHECK_PTR(pImageCache);
    // Does not ask for bValid: InitCache has cleared it while the blocks may still read their
    // earlier pictures.
    const OwnedPixelBuffer& picture = (*pImageCache)[index].picture;
    if (!picture.pBuffer || picture.nWidth != buffer.nWidth || picture.nHeight != buffer.nHeight)
        return E_INVALIDARG;
    // The header comes from the kept picture, but the caller's samples and stride have to survive
    // the assignment.
    const PixelBuffer destination = buffer;
    buffer = picture;
    buffer.pBuffer = destination.pBuffer;
    buffer.nStride = destination.nStride;
    return CopyPlane<uint16_t>(picture.View(), buffer.View());
}

// ---- Queries ----

HRESULT CImageCacheManager::GetCachePixel(std::array<uint16_t, 3>& RGB, int32_t x, int32_t y,
                                          ImageCacheType eType) const {
    const ImageCache* pImageCache = Find(eType);
    CHECK_PTR(pImageCache);
    for (const Block& block : *pImageCache) {
        // The block's own share decides who answers, as pictures may overlap, but the position
        // counts from the picture's corner: with a picture from column 10 and a share from 14, x =
        // 20 is its column 10.
        const MVRECT& own = block.rectBlock;
        if (!block.bValid || x < own.left || x >= own.right || y < own.top || y >= own.bottom) continue;
        const uint16_t* pixel = block.picture.At(x - block.rectPicture.left, y - block.rectPicture.top);
        // Samples lie blue first, so they are turned round.
        RGB = {pixel[2], pixel[1], pixel[0]};
        return S_OK;
    }
    return E_FAIL;
}

}  // namespace pixora
