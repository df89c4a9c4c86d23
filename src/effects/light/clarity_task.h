/*
 * Runs clarity on the processor as a task with a cached blur. Prepare has the blur made into a
 * cache entry, and Process reads it from there, so Prepare must come first. The entry covers the
 * whole input, margin included.
 */
#pragma once

#include "cache/cached_task_data.h"
#include "effects/light/clarity.h"
#include "tasks/effect_task.h"

namespace pixora {

struct ClarityTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_CLARITY;
    static constexpr const char* kContent = "Clarity mask";

    OwnedPixelBuffer blurMask;

    HRESULT CreateCache(int32_t width, int32_t height) {
        DbgLog("[DataCache] create clarity mask: (%d, %d)", width, height);
        return CreateScratchBuffer(width, height, 4, blurMask);
    }
};

class CSetClarity
    : public EffectTask<CClarityAdjuster, CClaritySetting, void, CachedTaskData<ClarityTaskCache>> {
public:
    using Cache = CKeyedDataCache<ClarityTaskCache>;

private:
    // The margin equals the radius, so the blur of an output pixel at the edge of a part still
    // finds its full window.
    int32_t OverlapSize(const SourceInfo& source, const CClaritySetting&) const override {
        return CClarityAdjuster::GetNeighborSize(source.picture.nWidth, source.picture.nHeight);
    }

    HRESULT Prepare(const PrepareCall& call) const override {
        // The amount of clarity plays no part in the blur, so an entry stays right when only
        // nClarity changes.
        const auto blur = [&](ClarityTaskCache& entry) {
            return engine().GetBlur(call.in, call.source.picture.nWidth, call.source.picture.nHeight,
                                    entry.blurMask);
        };
        return call.taskData.Prepare(services(), call.source, blur);
    }

    HRESULT Process(const Call& call) const override {
        // One rectangle cuts input, output and blur alike, since the blur has the size and origin
        // of the input.
        const MVRECT wanted = call.source.OutputInInput();
        return engine().SetClarity(call.in.Sub(wanted), call.out.Sub(wanted),
                                   call.taskData.cached->blurMask.Sub(wanted), call.setting.nClarity);
    }
};

}  // namespace pixora
