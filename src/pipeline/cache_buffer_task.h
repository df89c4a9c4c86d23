#pragma once

#include "pipeline/image_cache.h"
#include "tasks/task_table.h"

namespace pixora {

// Stands between two tasks of a block and keeps the picture as it is there. The picture passes unchanged.
class CInternalCacheBuffer final : public CBaseTaskProcessor {
public:
    CInternalCacheBuffer() : CBaseTaskProcessor(TaskKind{.bOnlyLooks = true}) {}

    bool IsInPlace() const override { return true; }

private:
    HRESULT ProcessTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, BaseTaskData&,
                        const PixelBuffer& input, PixelBuffer&) const override {
        return services().buffer.Get<CImageCacheManager>().CacheBlock(
            input, sourceInfo.rectOutput, sourceInfo.rectBlock, sourceInfo.nBlockIndex,
            static_cast<const CCacheBufferSetting&>(task).eCacheType);
    }
};

inline constexpr TaskRow kCacheTasks[] = {
    MakeTaskRow<CInternalCacheBuffer>(TASK_CACHE_BUFFER, EFFECT_VERSION_3)};

}  // namespace pixora
