#include "effects/light/clarity.h"

#include <algorithm>

#include "cache/data_cache.h"
#include "effects/light/clarity_weights.h"
#include "pixel/pixel_words.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"
#include "strategies/box_blur.h"
#include "tasks/effect_task.h"

namespace pixora {
namespace {

struct Clarity {
    Plane<const uint16_t> blur;
    const ClarityWeights& weights;
    double dGain;
    int32_t nBoundary;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/store_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/light/clarity.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

int32_t CClarityAdjuster::GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight) {
    return std::min(nImgWidth, nImgHeight) / 64;
}

HRESULT CClarityAdjuster::GetBlur(const PixelBuffer& pixelBufferIn, int32_t nImgWidth, int32_t nImgHeight,
                                  const PixelBuffer& blurMask) const {
    return CFastBlurStrategy().BlurARGB(pixelBufferIn.pBuffer, blurMask.pBuffer, pixelBufferIn.nWidth,
                                        pixelBufferIn.nHeight, pixelBufferIn.nStride, blurMask.nStride,
                                        GetNeighborSize(nImgWidth, nImgHeight));
}

HRESULT CClarityAdjuster::SetClarity(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                     const PixelBuffer& pixelBufferBlur, double dClarity) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    CHECK_PTR(pixelBufferBlur.pBuffer);
    const ClarityWeights weights(pixelBufferSrc);
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(PushFromBlur)>::Run(
        pixelBufferSrc.View(), pixelBufferDst.View(),
        {pixelBufferBlur.View(), weights, GetGain(dClarity), pixelBufferSrc.nChannelBoundary});
}

namespace {

struct ClarityTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_CLARITY;
    static constexpr const char* kContent = "Clarity mask";

    OwnedPixelBuffer blurMask;

    HRESULT CreateCache(int32_t width, int32_t height) {
        DbgLog("[DataCache] create clarity mask: (%d, %d)", width, height);
        return CreateScratchBuffer(width, height, 4, blurMask);
    }
};

struct ClarityTaskData final : BaseTaskData {
    CachedData<ClarityTaskCache> cached;
};

class CSetClarity final : public EffectTask<CClarityAdjuster, CClaritySetting, void, ClarityTaskData> {
public:
    using Cache = CKeyedDataCache<ClarityTaskCache>;

private:
    bool HasNoEffect(const CClaritySetting& setting) const override {
        return setting.nClarity == 0 || !IsWithin(setting.nClarity, -100, 100);
    }
    int32_t OverlapSize(const SourceInfo& source, const CClaritySetting&) const override {
        return CClarityAdjuster::GetNeighborSize(source.source.nWidth, source.source.nHeight);
    }

    HRESULT Prepare(const PrepareCall& call) const override {
        const auto blur = [&](ClarityTaskCache& entry) {
            return engine().GetBlur(call.in, call.source.source.nWidth, call.source.source.nHeight,
                                    entry.blurMask);
        };
        return call.taskData.cached.Prepare(services(), call.source.nBlockIndex, call.source.rectInput, blur);
    }

    HRESULT Process(const Call& call) const override {
        const MVRECT wanted = call.source.OutputInInput();
        return engine().SetClarity(call.in.Sub(wanted), call.out.Sub(wanted),
                                   call.taskData.cached->blurMask.Sub(wanted), call.setting.nClarity);
    }
};

}  // namespace

TaskRows ClarityTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetClarity>(TASK_CLARITY, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
