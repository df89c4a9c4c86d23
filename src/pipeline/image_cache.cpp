#include "pipeline/image_cache.h"

#include <algorithm>

#include "cache/same_task.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/task_names.h"

namespace pixora {
namespace {

constexpr int32_t kQuery = 3, kDetection = 4;

// Answers something to the host, so it has to run each time.
bool RunsAlways(const CBaseTaskInfo& task) {
    const int32_t kind = task.eTaskID & 0xF;
    return kind == kQuery || kind == kDetection || task.bInfoTask;
}

const char* NameOf(ImageCacheType eType) {
    constexpr const char* kNames[] = {"TAT_MAP_CACHE", "SNAPSHOT_CACHE", "TONE_CURVE_MAP_CACHE"};
    return kNames[eType - 1];
}

}  // namespace

// ---- Planning ----

HRESULT CImageCacheManager::m_fnUpdateBlockList(const TaskList& front) {
    m_bSnapShotUsable = m_bEnableCacheImage;
    if (!m_bEnableCacheImage) return S_OK;
    const auto isSame = [this](const auto& previous, const auto& current) {
        return IsSameTask(*previous, *current, m_factory);
    };
    m_bSnapShotUsable = std::ranges::equal(m_ptrLastFrontTaskInfos, front, isSame);
    m_ptrLastFrontTaskInfos = front;
    return S_OK;
}

// With the tasks on the whole picture the patches are the same, too.
bool CImageCacheManager::IsSameBlockTask(const CBaseTaskInfo& previous, const CBaseTaskInfo& current) const {
    if (PastesPatches(current.eTaskID)) return previous.eTaskID == current.eTaskID;
    return IsSameTask(previous, current, m_factory);
}

bool CImageCacheManager::SnapShotMatch(const TaskList& blockTasks) {
    const auto isHalfDone = [](const Block& block) { return block.picture.pBuffer && !block.bValid; };
    if (std::ranges::any_of(*Find(SNAPSHOT_CACHE), isHalfDone)) ResetSnapShot();
    const TaskList& tasks = m_ptrSnapShotTaskInfos;
    if (!m_bSnapShotUsable || tasks.empty() || tasks.size() > blockTasks.size()) return false;
    for (size_t i = 0; i < tasks.size(); ++i) {
        if (!IsSameBlockTask(*tasks[i], *blockTasks[i])) return false;
    }
    DbgLog("[SnapShotMatch] Last Task: (%s)", GetTaskName(tasks.back()->eTaskID).c_str());
    return true;
}

HRESULT CImageCacheManager::PredictSnapShot(TaskList& blockTasks, size_t& index) {
    index = 0;
    if (!m_bSnapShotUsable) {
        ResetSnapShot();
        return S_OK;
    }
    const size_t count = std::min(blockTasks.size(), m_ptrLastBlockTaskInfos.size());
    while (index < count && !RunsAlways(*blockTasks[index]) &&
           IsSameBlockTask(*m_ptrLastBlockTaskInfos[index], *blockTasks[index])) {
        ++index;
    }
    m_ptrLastBlockTaskInfos = blockTasks;
    if (index == GetSnapShotIndex()) return S_OK;

    // Until the blocks have stored their new pictures, the old ones belong to no list.
    ResetSnapShot();
    for (Block& block : *Find(SNAPSHOT_CACHE)) block.bValid = false;
    if (index == 0) return S_OK;
    DbgLog("[PredictSnapShot] index: (%zu) Last Task: (%s)", index,
           GetTaskName(blockTasks[index - 1]->eTaskID).c_str());
    const auto place = blockTasks.begin() + static_cast<ptrdiff_t>(index);
    m_ptrSnapShotTaskInfos.assign(blockTasks.begin(), place);
    blockTasks.insert(place, std::make_shared<CCacheBufferSetting>(SNAPSHOT_CACHE));
    return S_OK;
}

bool CImageCacheManager::CheckSnapShotSizeMatch(std::span<const MVRECT> rects) {
    const auto shows = [](const MVRECT& rect, const Block& block) { return block.rectPicture == rect; };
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
    kept.bValid = false;
    CHECK_HR(CreatePixelBuffer(picture.nWidth, picture.nHeight, picture.nWidth * 4, picture.nColorDepth,
                               picture.nChannelBoundary, kept.picture));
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
    const OwnedPixelBuffer& picture = (*pImageCache)[index].picture;
    if (!picture.pBuffer || picture.nWidth != buffer.nWidth || picture.nHeight != buffer.nHeight)
        return E_INVALIDARG;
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
        if (!block.bValid || !Contains(block.rectBlock, {x, y, x + 1, y + 1})) continue;
        const uint16_t* pixel = block.picture.At(x - block.rectPicture.left, y - block.rectPicture.top);
        RGB = {pixel[2], pixel[1], pixel[0]};
        return S_OK;
    }
    return E_FAIL;
}

}  // namespace pixora
