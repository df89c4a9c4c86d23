#pragma once

#include "cache/data_cache.h"
#include "pixel/pixel_buffer.h"

namespace pixora {

// The edges of a block and the mask made from them.
struct SharpnessTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_SHARPNESS;
    static constexpr const char* kContent = "Sharpness Data";

    OwnedIntPixelBuffer ImageBuffer;
    OwnedPixelBuffer MaskBuffer;      // only for settings with a mask
    OwnedPixelBuffer LumaChannelBuf;  // what the others are made from; not kept

    HRESULT CreateCache(int32_t width, int32_t height);  // only ImageBuffer
    HRESULT CreateMask();
    HRESULT CreateLuma();

    static bool IsSettingChanged(const CBaseTaskInfo& previous, const CBaseTaskInfo& current);
};

// While caching is off, the blocks that a thread makes one after another use the same planes.
class CSharpnessDataCache final : public CKeyedDataCache<SharpnessTaskCache> {
public:
    bool IsAlwaysOn() const override { return true; }
    void BeginRun(const DataCacheRun& run) override;
    void EndRun() override;
    BaseTaskCache* GetCacheData(int32_t nKey, const MVRECT& rect) override;

private:
    bool m_bKeep = false;  // caching is on in this run
};

}  // namespace pixora
