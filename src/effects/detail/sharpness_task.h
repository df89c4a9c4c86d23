/*
 * Sharpens a picture in two tasks that share one SharpnessInfoData in the services' buffer.
 * CInternalSharpnessInfo measures the edges of the picture there, and CSetSharpness reads the
 * result while it works on blocks. For a block, Prepare fills a cache entry with edges and mask,
 * and Process applies them to the pixels. The analysis has to come first, because the scaling of
 * edges, the mask and the final step all read it.
 */
#pragma once

#include "cache/cached_task_data.h"
#include "effects/detail/sharpness.h"
#include "effects/detail/sharpness_cache.h"
#include "effects/detail/sharpness_planes.h"
#include "tasks/effect_task.h"

namespace pixora {

class CSetSharpness
    : public EffectTask<CSharpness, CSharpenSetting, void, CachedTaskData<SharpnessTaskCache>> {
public:
    using Cache = CKeyedDataCache<SharpnessTaskCache>;

protected:
    const SharpnessInfoData& analysis() const { return services().buffer.Get<SharpnessInfoData>(); }

    // The analysis task takes its lightness from the same function. An override here needs its
    // match there, or edges are judged by counts made on another scale.
    virtual HRESULT GetLuma(const SourceInfo&, const PixelBuffer& in, const PixelBuffer& luma) const {
        return RGBToLumiColorSpace(in, luma);
    }
    virtual HRESULT GetNormalEdge(const SourceInfo&, const PixelBuffer& luma,
                                  const IntPixelBuffer& image) const {
        return engine().GetNormalEdge(luma, image, analysis().sharpnessInfo);
    }

    int32_t OverlapSize(const SourceInfo&, const CSharpenSetting& setting) const override {
        return CSharpness::GetNeighborSize(setting);
    }
    // The cached edges and mask depend on the analysis as well as on the setting, so its revision
    // has to count too.
    Revision KeptRevision(const SourceInfo&, const CSharpenSetting&) const override {
        return analysis().nRevision;
    }

    // ImageBuffer is used twice: the blur goes in, in tenths, and GetNormalEdge turns it into
    // edges in place. The mask is made from those edges, so it comes last. The lightness is needed
    // only until then.
    HRESULT FindEdges(const PrepareCall& call, SharpnessTaskCache& entry) const {
        const SharpnessInfo& info = analysis().sharpnessInfo;
        const PixelBuffer& in = call.in;
        OwnedPixelBuffer luma;
        CHECK_HR(CreateScratchBuffer(in.nWidth, in.nHeight, 1, luma, 16, in.nChannelBoundary));
        CHECK_HR(GetLuma(call.source, in, luma));
        CHECK_HR(engine().GetBlurTenfold(luma, entry.ImageBuffer, call.setting.fRadius));
        CHECK_HR(GetNormalEdge(call.source, luma, entry.ImageBuffer));
        // Without this the mask buffer stays as the entry has it, and the later steps work without
        // a mask.
        if (call.setting.nMask > 0) CHECK_HR(entry.CreateMask());
        return engine().GetSharpenessMask(luma, entry.ImageBuffer, entry.MaskBuffer, call.setting, info);
    }

    HRESULT Prepare(const PrepareCall& call) const override {
        return call.taskData.Prepare(services(), call.source,
                                     [&](SharpnessTaskCache& entry) { return FindEdges(call, entry); });
    }

    HRESULT Process(const Call& call) const override {
        const auto& edges = call.taskData.cached;
        return engine().ApplySharpeness(call.in, call.out, edges->ImageBuffer, edges->MaskBuffer,
                                        call.setting, analysis().sharpnessInfo);
    }
};

// Analyses the picture before its blocks are sharpened, once for each radius.
class CInternalSharpnessInfo : public EffectTask<CSharpness, CSharpenSetting> {
public:
    CInternalSharpnessInfo() : EffectTask(kLateFrontTask) {}

private:
    virtual HRESULT GetLuma(const SourceInfo&, const PixelBuffer& in, const PixelBuffer& luma) const {
        return RGBToLumiColorSpace(in, luma);
    }
    virtual HRESULT AddEdges(const SourceInfo&, const PixelBuffer& luma, const IntPixelBuffer& image,
                             SharpnessInfo& info) const {
        return engine().GetSharpenessInfo(luma, image, info);
    }

    // An analysis is reused only while both its radius and the working colour space still match; a
    // change of either makes the old counts useless.
    bool HasNoEffect(const CSharpenSetting& setting) const override {
        const auto& data = services().buffer.Get<SharpnessInfoData>();
        return setting.IsNoEffect() || (data.bFilled && data.fInfoRadius == setting.fInfoRadius &&
                                        data.eColorSpace == GetWorkColorSpace());
    }
    HRESULT Process(const Call& call) const override;
};

}  // namespace pixora
