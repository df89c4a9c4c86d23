#include "effects/detail/sharpness_cache.h"

#include "effects/detail/sharpness.h"
#include "runtime/object_holder.h"

namespace pixora {
namespace {

constexpr int32_t kDepth = 16, kBoundary = 65535;

// Blocks differ by a few rows, and memory that is a little larger serves them all.
int32_t RowsFor(int32_t height) {
    constexpr int32_t kStep = 256;
    return (height + kStep - 1) / kStep * kStep;
}

HRESULT CreatePlane(int32_t width, int32_t height, OwnedPixelBuffer& plane) {
    CHECK_HR(CreatePixelBuffer(width, RowsFor(height), width, kDepth, kBoundary, plane, 1));
    plane.nHeight = height;
    return S_OK;
}

}  // namespace

HRESULT SharpnessTaskCache::CreateCache(int32_t width, int32_t height) {
    CHECK_HR(CreateIntPixelBuffer(width, RowsFor(height), width, kDepth, kBoundary, ImageBuffer));
    ImageBuffer.nHeight = height;
    DbgLog("[DataCache] create sharpness ImageBuffer: (%d, %d)", width, height);
    return S_OK;
}

HRESULT SharpnessTaskCache::CreateMask() {
    CHECK_HR(CreatePlane(ImageBuffer.nWidth, ImageBuffer.nHeight, MaskBuffer));
    DbgLog("[DataCache] create sharpness MaskBuffer: (%d, %d)", MaskBuffer.nWidth, MaskBuffer.nHeight);
    return S_OK;
}

HRESULT SharpnessTaskCache::CreateLuma() {
    return CreatePlane(ImageBuffer.nWidth, ImageBuffer.nHeight, LumaChannelBuf);
}

// The other parameters only say what becomes of the edges. Whoever analyses the picture anew clears the
// cache.
bool SharpnessTaskCache::IsSettingChanged(const CBaseTaskInfo& previous, const CBaseTaskInfo& current) {
    const auto& a = static_cast<const CSharpenSetting&>(previous);
    const auto& b = static_cast<const CSharpenSetting&>(current);
    return a.fRadius != b.fRadius || a.nMask != b.nMask;
}

void CSharpnessDataCache::BeginRun(const DataCacheRun& run) {
    m_bKeep = true;
    CKeyedDataCache::BeginRun(run);
}

void CSharpnessDataCache::EndRun() {
    if (!m_bKeep) ClearCache();
    for (auto& entry : m_entries) entry.second.LumaChannelBuf = {};
    m_bKeep = false;
}

BaseTaskCache* CSharpnessDataCache::GetCacheData(int32_t nKey, const MVRECT& rect) {
    if (m_bKeep) return CKeyedDataCache::GetCacheData(nKey, rect);
    BaseTaskCache* entry = CKeyedDataCache::GetCacheData(static_cast<int32_t>(CurrentThreadKey()), rect);
    if (entry) entry->bValid = false;
    return entry;
}

}  // namespace pixora
