// Settings that carry buffers in place of effect parameters.
#pragma once

#include "tasks/setting.h"

namespace pixora {

// The memory that a render writes its picture into: the host's, one block of it, or a cache's.
struct COutputBufferSetting final : RecordSetting<COutputBufferSetting, CSimpleEffectSetting,
                                                  &TrTaskInfo::outputBufferSetting, TASK_OUTPUT_BUFFER> {
    static auto Parameters(auto& r) {
        return std::tie(r.pBuffer, r.ppBuffer, r.bChunk, r.nWidth, r.nHeight, r.nStride, r.ePixelFormat,
                        r.eColorSpace);
    }
};

enum ImageCacheType : uint32_t {
    NO_CACHE = 0,
    TAT_MAP_CACHE = 1,
    SNAPSHOT_CACHE = 2,
    TONE_CURVE_MAP_CACHE = 3,
};

// The cache that answers a query for a map of pixels: the picture as it is at the query's place.
constexpr ImageCacheType MapCacheOf(TaskID eTaskID) {
    return eTaskID == TASK_HSL_TAT_MAP          ? TAT_MAP_CACHE
           : eTaskID == TASK_TONE_CURVE_TAT_MAP ? TONE_CURVE_MAP_CACHE
                                                : NO_CACHE;
}

// Placed between two tasks of a block, it keeps the picture as it is there.
struct CCacheBufferSetting final
    : Setting<CCacheBufferSetting, CSimpleEffectSetting, nullptr, TASK_CACHE_BUFFER> {
    ImageCacheType eCacheType = NO_CACHE;

    explicit CCacheBufferSetting(ImageCacheType type = NO_CACHE) : eCacheType(type) {}

    static auto Parameters(auto& r) { return std::tie(r.eCacheType); }

    std::shared_ptr<CBaseTaskInfo> DeepCopy() const override {
        return std::make_shared<CCacheBufferSetting>(eCacheType);
    }
};

}  // namespace pixora
